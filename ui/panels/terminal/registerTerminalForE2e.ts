// Lets automated runs read a terminal's text from its widget, because the page only draws the visible lines.
import type { Terminal } from '@xterm/xterm';
import { isDevBuild } from '@/ui/foundation/devBuild';

declare global {
  /** By key. Only set in development builds. */
  var __terminals: Map<string, Terminal> | undefined;
}

/** The entry is removed when the signal is aborted, because a widget keeps the whole panel around it in memory. */
export function registerTerminalForE2e(ptyKey: string, terminal: Terminal, signal: AbortSignal): void {
  if (!isDevBuild) return;
  const terminals = (globalThis.__terminals ??= new Map());
  terminals.set(ptyKey, terminal);
  signal.addEventListener('abort', () => terminals.delete(ptyKey));
}
