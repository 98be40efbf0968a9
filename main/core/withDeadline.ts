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
