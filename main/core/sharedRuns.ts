// Work that takes its time is done once for all who ask for it meanwhile.

export class SharedRuns<T> {
  private readonly running = new Map<string, Promise<T>>();

  /** Joins the run of this key, or begins it. */
  join(key: string, begin: () => Promise<T>): Promise<T> {
    const run = this.running.get(key) ?? begin().finally(() => this.running.delete(key));
    this.running.set(key, run);
    return run;
  }

  has(key: string): boolean {
    return this.running.has(key);
  }
}
