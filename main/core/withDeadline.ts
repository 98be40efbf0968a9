// Limits how long to wait for something that may never respond.

/** Returns the step's own result, or rejects with `message` when the time is up. The step itself continues. */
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

/** Waits for a step whose result doesn't matter, but no longer than the timeout. */
export async function settledWithin(timeoutMs: number, step: Promise<unknown> | undefined): Promise<void> {
  await withDeadline(timeoutMs, Promise.resolve(step), 'no answer').catch(() => {});
}
