// Bounds the wait for a peer that may never answer.

/** The step's own outcome, or a failure with this message when the time is up. The step itself is not stopped. */
export async function withDeadline<T>(timeoutMs: number, step: Promise<T>, message: string): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const deadline = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(message)), timeoutMs);
  });
  try {
    return await Promise.race([step, deadline]);
  } finally {
    clearTimeout(timer);
  }
}

/** Waits for the end of a step whose outcome changes nothing, but not longer than this. */
export async function settledWithin(timeoutMs: number, step: Promise<unknown> | undefined): Promise<void> {
  await withDeadline(timeoutMs, Promise.resolve(step), 'no answer').catch(() => {});
}
