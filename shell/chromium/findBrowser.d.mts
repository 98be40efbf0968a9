type Environment = Readonly<Record<string, string | undefined>>;

/**
 * Yields the paths of all installed versions of Chromium, Chrome and Edge, in the order in which to try them;
 * `VEXEL_BROWSER_PATH` takes precedence. Snaps are last, because they can't access all files.
 */
export function findBrowsers(env?: Environment, platform?: string): Generator<string, void>;
/** Returns the browser to try first. */
export function findBrowser(env?: Environment, platform?: string): string | undefined;
/** Returns the name of the snap that a program belongs to, if any. */
export function snapName(program: string): string | undefined;
/** Returns a one-line message for users without a browser. */
export function howToGetBrowser(env?: Environment, platform?: string): string;
