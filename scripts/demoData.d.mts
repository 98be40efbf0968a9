/** Fills a home and a data directory for the demo. Files that are there already stay as they are. */
export function provideDemoData(places: { home: string; dataDir: string }): void;
