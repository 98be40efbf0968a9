// Thrown values as texts for the user.

/** What a thrown value says. */
export const errorMessage = (error: unknown): string => (error instanceof Error ? error.message : String(error));
