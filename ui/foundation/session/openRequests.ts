// Sessions that the user has selected and that the main process is still opening. While it does, the tabs that it
// reports may be older than the user's selection.

const requests = new Map<string, number>();

/** Returns the result of `request`. */
export async function whileOpening<T>(sessionId: string, request: () => Promise<T>): Promise<T> {
  requests.set(sessionId, (requests.get(sessionId) ?? 0) + 1);
  try {
    return await request();
  } finally {
    const left = requests.get(sessionId)! - 1;
    if (left > 0) requests.set(sessionId, left);
    else requests.delete(sessionId);
  }
}

export const isBeingOpened = (sessionId: string): boolean => requests.has(sessionId);
