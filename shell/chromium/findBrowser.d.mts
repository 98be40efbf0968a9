type Environment = Readonly<Record<string, string | undefined>>;

/** Returns the path of an installed Chromium, Chrome or Edge; `VEXEL_BROWSER_PATH` takes precedence. */
export function findBrowser(env?: Environment, platform?: string): string | undefined;
/** Returns a one-line message for users without a browser. */
export function howToGetBrowser(env?: Environment, platform?: string): string;
