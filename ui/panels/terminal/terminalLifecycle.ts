// Opens, writes to and closes one terminal of the main process: a shell in the work panel, or the agent's own
// interface.
import type { CliTerminalOptions } from '@/bridge/operations';
import { isCliPtyKey } from '@/shared/utils/ptyKeys';
import { ipc } from '@/ui/foundation/ipc';

/** Where a shell runs: on this machine, or on the same one as the session. */
export type TerminalTarget = 'local' | 'remote';
type TerminalSize = Pick<CliTerminalOptions, 'cols' | 'rows'>;

export interface TerminalLifecycle {
  kind: 'cli' | TerminalTarget;
  /** The event that contains the terminal's output. */
  dataEventType: 'ptyData' | 'terminalData';
  /** Returns what the terminal has printed so far, unless that arrives as an event. */
  connect(options: CliTerminalOptions, signal: AbortSignal): Promise<string>;
  /** Starts a new program. */
  reconnect(options: CliTerminalOptions, signal: AbortSignal): Promise<void>;
  write(data: string): void;
  resize(size: TerminalSize): void;
  close(): Promise<void>;
}

/** `waitForTarget` resolves when the main process can find out from the stored tabs where a shell should run. */
export function createTerminalLifecycle(
  sessionId: string,
  ptyKey: string,
  target: TerminalTarget,
  waitForTarget?: () => Promise<void>,
): TerminalLifecycle {
  const isCli = isCliPtyKey(ptyKey);
  /** The last attempt to open the terminal. Undefined if the terminal was already running when this view connected. */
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

  /**
   * What the user types while a terminal is being opened is sent afterwards, or dropped if the terminal can't be
   * opened.
   */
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
          // The terminal has just ended.
        });
      }),
    close: () => ipc.terminalClose(sessionId, ptyKey),
  };
}
