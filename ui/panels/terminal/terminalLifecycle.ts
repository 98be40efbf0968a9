// Opens, feeds and closes one terminal of the main process: a shell of the work panel, or the agent's own interface.
import type { CliTerminalOptions } from '@/bridge/operations';
import { isCliPtyKey } from '@/shared/utils/ptyKeys';
import { ipc } from '@/ui/foundation/ipc';

/** Where a shell runs: on this machine, or where the session does. */
export type TerminalTarget = 'local' | 'remote';
type TerminalSize = Pick<CliTerminalOptions, 'cols' | 'rows'>;

export interface TerminalLifecycle {
  kind: 'cli' | TerminalTarget;
  /** The event that brings the terminal's output. */
  dataEventType: 'ptyData' | 'terminalData';
  /** Gives what the terminal has printed so far, unless that comes as an event. */
  connect(options: CliTerminalOptions, signal: AbortSignal): Promise<string>;
  /** Starts a program anew. */
  reconnect(options: CliTerminalOptions, signal: AbortSignal): Promise<void>;
  write(data: string): void;
  resize(size: TerminalSize): void;
  close(): Promise<void>;
}

/** `waitForTarget` settles when the main process can tell from the stored tabs where a shell is to run. */
export function createTerminalLifecycle(
  sessionId: string,
  ptyKey: string,
  target: TerminalTarget,
  waitForTarget?: () => Promise<void>,
): TerminalLifecycle {
  const isCli = isCliPtyKey(ptyKey);
  /** None while the terminal runs that an earlier view has opened. */
  let latest: { isOpen: boolean; settled: Promise<void> } | undefined;

  const start = (options: CliTerminalOptions, signal: AbortSignal): Promise<void> => {
    const opening = { isOpen: false, settled: Promise.resolve() };
    const open = async () => {
      if (isCli) await ipc.ptyCreateCli(sessionId, options);
      else {
        await waitForTarget?.();
        if (signal.aborted) return;
        await ipc.terminalOpen(sessionId, ptyKey, options.cols, options.rows);
      }
      opening.isOpen = !signal.aborted;
    };
    latest = opening;
    return (opening.settled = open());
  };

  /** What is typed while a terminal opens waits for it, and is dropped when it does not open after all. */
  const whenOpen = (send: () => void): void => {
    const opening = latest;
    if (!opening || opening.isOpen) return send();
    const sendIfOpen = () => {
      if (opening.isOpen && opening === latest) send();
    };
    opening.settled.then(sendIfOpen, () => {});
  };

  return {
    kind: isCli ? 'cli' : target,
    dataEventType: isCli ? 'ptyData' : 'terminalData',
    async connect(options, signal) {
      const isRunning = isCli && (await ipc.ptyList()).includes(ptyKey);
      if (signal.aborted) return '';
      if (isRunning) return ipc.ptyGetBuffer(ptyKey);
      await start(options, signal);
      return '';
    },
    reconnect: start,
    write: (data) => whenOpen(() => ipc.terminalWrite(sessionId, ptyKey, data)),
    resize: ({ cols, rows }) =>
      whenOpen(() => {
        ipc.terminalResize(sessionId, ptyKey, cols, rows).catch(() => {
          // It has just ended.
        });
      }),
    close: () => ipc.terminalClose(sessionId, ptyKey),
  };
}
