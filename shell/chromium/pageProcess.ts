// Finds the operating system process that runs a page. The browser reveals the process id only in a performance trace.
// So a short trace is recorded in the background when the id is requested.
import type { Session } from './connection';

const TRACE = {
  transferMode: 'ReportEvents',
  traceConfig: { includedCategories: ['disabled-by-default-devtools.timeline'] },
};

interface TraceEvent {
  name: string;
  args: { data?: { frames?: { frame: string; processId: number }[] } };
}

/** The browser supports only one trace at a time. */
let traces: Promise<unknown> = Promise.resolve();

export class PageProcess {
  private pid?: number;
  private session?: Session;
  private isSearching = false;
  private endTrace?: () => void;

  connect(session: Session, mainFrame: string): void {
    this.forget();
    this.session = session;
    session.on('Tracing.dataCollected', ({ value }) => {
      const start = (value as TraceEvent[]).find(({ name }) => name === 'TracingStartedInBrowser');
      this.pid = start?.args.data?.frames?.find(({ frame }) => frame === mainFrame)?.processId ?? this.pid;
    });
    session.on('Tracing.tracingComplete', () => this.endTrace?.());
    // A new document may run in a different process.
    session.on('Page.frameNavigated', ({ frame }) => {
      if ((frame as { id: string }).id === mainFrame) this.isSearching = false;
    });
  }

  forget(): void {
    this.pid = undefined;
    this.isSearching = false;
    this.endTrace?.();
  }

  /** Returns the last known process id. */
  read(): number | undefined {
    const { session } = this;
    if (session && !this.isSearching) {
      this.isSearching = true;
      // If this fails, the next call tries again.
      traces = traces.then(() => this.trace(session)).catch(() => (this.isSearching = false));
    }
    return this.pid;
  }

  private async trace(session: Session): Promise<void> {
    if (session !== this.session) return;
    const complete = new Promise<void>((resolve) => (this.endTrace = resolve));
    await session.send('Tracing.start', TRACE);
    await session.send('Tracing.end');
    await complete;
  }
}
