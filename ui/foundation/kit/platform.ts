// Detects the operating system, for labels and paths that depend on it.
const userAgentHas = (name: string): boolean =>
  typeof navigator !== 'undefined' && (navigator.userAgent ?? '').toLowerCase().includes(name);

export const isMacOS = (): boolean => userAgentHas('mac');
export const isWindows = (): boolean => userAgentHas('windows');

/** Keyed by the modifier of a composer gesture. */
export const MOD_ENTER_LABELS = { mod: isMacOS() ? '⌘Enter' : 'Ctrl+Enter' };
