// Whether the application is exiting. This never changes back.
let quitting = false;

export const markAppQuitting = (): void => {
  quitting = true;
};

/** If true, the end of a page or a child process is not a failure. */
export const isAppQuitting = (): boolean => quitting;
