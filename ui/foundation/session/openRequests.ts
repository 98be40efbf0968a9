// Sessions that the user has chosen and the main process has not opened yet. Until it has answered, what it tells of the
// tabs is older than the choice.

const requests = new Map<string, number>();

/** Passes on what the request to open the session gives. */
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
