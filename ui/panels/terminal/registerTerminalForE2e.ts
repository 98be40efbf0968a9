// Automated runs read a terminal's text from its widget: the page draws only the lines in sight.
import type { Terminal } from '@xterm/xterm';
import { isDevBuild } from '@/ui/foundation/devBuild';

declare global {
  /** By key; in automated runs only. */
  var __terminals: Map<string, Terminal> | undefined;
}

export function registerTerminalForE2e(ptyKey: string, terminal: Terminal): void {
  if (isDevBuild) (globalThis.__terminals ??= new Map()).set(ptyKey, terminal);
}
