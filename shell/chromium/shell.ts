// The desktop shell over an installed Chromium, Chrome or Edge.
import type { Shell } from '../contract';

export interface ChromiumShellOptions {
  /** Shown in dialogs, and the name of the default user-data directory. */
  appName: string;
  isPackaged: boolean;
  /** Path of the compiled bridge script, which runs in the page before any other script. */
  bridgeScriptPath: string;
  /** The page may also come from here (unpackaged builds). */
  devServerUrl?: string;
  log?: (level: 'info' | 'warn' | 'error', message: string, properties?: Record<string, unknown>) => void;
}

export function createChromiumShell(_options: ChromiumShellOptions): Shell {
  throw new Error('not built yet');
}
