// Decides when the process exits.

let ignoring = false;

/** From now on only SIGKILL ends the process, as with an agent that hangs. */
export function ignoreSigterm(): void {
  ignoring = true;
  process.on('SIGTERM', () => {});
}

/** Exits when the client has gone, even if the agent hangs, so that tests leave no processes running. */
export function endWithClient(): void {
  process.stdin.on('end', () => {
    if (ignoring) setTimeout(() => process.exit(), 30_000);
    else process.exit();
  });
  process.stdout.on('error', () => process.exit());
}
