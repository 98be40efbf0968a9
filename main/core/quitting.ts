// Whether the application is ending. It never comes back from that.
let quitting = false;

export const markAppQuitting = (): void => {
  quitting = true;
};

/** Once true, a page or child process that goes away is no failure. */
export const isAppQuitting = (): boolean => quitting;
