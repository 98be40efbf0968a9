// Reports an error of the system in one line. A full disk or a read-only folder isn't a fault of the scripts, so a stack
// trace would not help.
process.on('uncaughtException', (error) => {
  console.error(error.syscall ? `This cannot continue: ${error.message}` : error);
  process.exit(1);
});
