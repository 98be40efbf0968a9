/** Fills a home and a data folder for the demo. Existing files are not changed. */
export function provideDemoData(places: { home: string; dataDir: string }): void;
