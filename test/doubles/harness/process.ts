// How the process meets its end.

let ignoring = false;

/** Only SIGKILL ends the process from now on, as with a real one that hangs. */
export function ignoreSigterm(): void {
  ignoring = true;
  process.on('SIGTERM', () => {});
}

/** An agent whose client has gone ends, even one that hangs: no test may leave processes behind. */
export function endWithClient(): void {
  process.stdin.on('end', () => {
    if (ignoring) setTimeout(() => process.exit(), 30_000);
    else process.exit();
  });
  process.stdout.on('error', () => process.exit());
}
