// Whether the application is exiting. This never changes back, except in tests.
let quitting = false;

export const markAppQuitting = (): void => {
  quitting = true;
};

/** If true, the end of a page or a child process is not a failure. */
export const isAppQuitting = (): boolean => quitting;

/** For tests, which start the application several times in one process. */
export const resetAppQuitting = (): void => {
  quitting = false;
};
