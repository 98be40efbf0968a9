type Environment = Readonly<Record<string, string | undefined>>;

/**
 * Returns the paths of all installed versions of Chromium, Chrome and Edge, in the order in which to try them;
 * `VEXEL_BROWSER_PATH` takes precedence.
 */
export function findBrowsers(env?: Environment, platform?: string): string[];
/** Returns the browser to try first. */
export function findBrowser(env?: Environment, platform?: string): string | undefined;
/** Returns a one-line message for users without a browser. */
export function howToGetBrowser(env?: Environment, platform?: string): string;
