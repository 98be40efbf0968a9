// Automated runs read a terminal's text from its widget: the page draws only the lines in sight.
import type { Terminal } from '@xterm/xterm';
import { isDevBuild } from '@/ui/foundation/devBuild';

declare global {
  /** By key; in automated runs only. */
  var __terminals: Map<string, Terminal> | undefined;
}

/** Until the signal is aborted: a widget holds the whole panel in which it stood. */
export function registerTerminalForE2e(ptyKey: string, terminal: Terminal, signal: AbortSignal): void {
  if (!isDevBuild) return;
  const terminals = (globalThis.__terminals ??= new Map());
  terminals.set(ptyKey, terminal);
  signal.addEventListener('abort', () => terminals.delete(ptyKey));
}
