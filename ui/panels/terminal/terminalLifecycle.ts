// Opens, feeds and closes one terminal of the main process: a shell of the work panel, or the agent's own interface.
import type { CliTerminalOptions } from '@/bridge/operations';
import { isCliPtyKey } from '@/shared/utils/ptyKeys';
import { ipc } from '@/ui/foundation/ipc';
import { usePendingPromptStore } from '@/ui/foundation/stores/pendingPromptStore';

/** Where a shell runs: on this machine, or where the session does. */
export type TerminalTarget = 'local' | 'remote';
export type TerminalStartOptions = Omit<CliTerminalOptions, 'prompt'>;
export type TerminalSize = Pick<CliTerminalOptions, 'cols' | 'rows'>;

export interface TerminalLifecycle {
  kind: 'cli' | TerminalTarget;
  /** The event that brings the terminal's output. */
  dataEventType: 'ptyData' | 'terminalData';
  /** Gives what the terminal has printed so far, unless that comes as an event. */
  connect(options: TerminalStartOptions, signal: AbortSignal): Promise<string>;
  /** Starts a program anew. */
  reconnect(options: TerminalStartOptions, signal: AbortSignal): Promise<void>;
  write(data: string): void;
  resize(size: TerminalSize): void;
  close(): Promise<void>;
}

/** `waitForTarget` settles when the main process can tell from the stored tabs where the shell is to run. */
export function createTerminalLifecycle(
  sessionId: string,
  ptyKey: string,
  target: TerminalTarget,
  waitForTarget?: () => Promise<void>,
): TerminalLifecycle {
  const terminal = {
    write: (data: string) => ipc.terminalWrite(sessionId, ptyKey, data),
    resize: ({ cols, rows }: TerminalSize) =>
      void ipc.terminalResize(sessionId, ptyKey, cols, rows).catch(() => {
        // It has just ended.
      }),
    close: () => ipc.terminalClose(sessionId, ptyKey),
  };
  if (isCliPtyKey(ptyKey)) return { ...terminal, ...agentInterface(sessionId, ptyKey) };

  let latest: { isOpen: boolean; settled: Promise<void> } | undefined;

  /** What is typed while a shell opens waits for it, and is dropped when it does not open after all. */
  const whenOpen = (send: () => void): void => {
    const opening = latest;
    if (opening?.isOpen) return send();
    const sendIfOpen = () => {
      if (opening?.isOpen && opening === latest) send();
    };
    opening?.settled.then(sendIfOpen, () => {});
  };

  const open = ({ cols, rows }: TerminalSize, signal: AbortSignal): Promise<void> => {
    const opening = { isOpen: false, settled: Promise.resolve() };
    const run = async () => {
      await waitForTarget?.();
      if (signal.aborted) return;
      await ipc.terminalOpen(sessionId, ptyKey, cols, rows);
      opening.isOpen = !signal.aborted;
    };
    latest = opening;
    return (opening.settled = run());
  };

  return {
    kind: target,
    dataEventType: 'terminalData',
    connect: async (options, signal) => {
      await open(options, signal);
      return '';
    },
    reconnect: open,
    write: (data) => whenOpen(() => terminal.write(data)),
    resize: (size) => whenOpen(() => terminal.resize(size)),
    close: terminal.close,
  };
}

function agentInterface(
  sessionId: string,
  ptyKey: string,
): Pick<TerminalLifecycle, 'kind' | 'dataEventType' | 'connect' | 'reconnect'> {
  const start = async (options: TerminalStartOptions): Promise<void> => {
    const { consumePendingSessionPrompt, setPendingSessionPrompt } = usePendingPromptStore.getState();
    const prompt = consumePendingSessionPrompt(sessionId);
    try {
      await ipc.ptyCreateCli(sessionId, { ...options, ...(prompt && { prompt: prompt.text }) });
    } catch (error) {
      if (prompt) setPendingSessionPrompt(prompt, sessionId);
      throw error;
    }
  };
  return {
    kind: 'cli',
    dataEventType: 'ptyData',
    async connect(options, signal) {
      const keys = await ipc.ptyList();
      if (signal.aborted) return '';
      if (keys.includes(ptyKey)) return ipc.ptyGetBuffer(ptyKey);
      await start(options);
      return '';
    },
    reconnect: start,
  };
}
