type Environment = Readonly<Record<string, string | undefined>>;

/** The path of an installed Chromium, Chrome or Edge; `VEXEL_BROWSER_PATH` comes first. */
export function findBrowser(env?: Environment, platform?: string): string | undefined;
/** One line that tells someone without a browser what to do. */
export function howToGetBrowser(env?: Environment, platform?: string): string;
