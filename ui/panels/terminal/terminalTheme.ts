// The terminal's colours: text and background from the window, and a palette for each theme.
import type { ITheme } from '@xterm/xterm';
import type { ResolvedTheme } from '@/ui/foundation/stores/uiStore';

const DARK_ANSI: ITheme = {
  black: '#494954',
  red: '#f38ba8',
  green: '#a6e3a1',
  yellow: '#f9e2af',
  blue: '#89b4fa',
  magenta: '#f5c2e7',
  cyan: '#94e2d5',
  white: '#a8a6a3',
  brightBlack: '#6f6f7a',
  brightRed: '#eba0ac',
  brightGreen: '#a6e3a1',
  brightYellow: '#fab387',
  brightBlue: '#b4befe',
  brightMagenta: '#cba6f7',
  brightCyan: '#89dceb',
  brightWhite: '#c6c4c0',
};

const LIGHT_ANSI: ITheme = {
  black: '#26262b',
  red: '#d20f39',
  green: '#40a02b',
  yellow: '#df8e1d',
  blue: '#1e66f5',
  magenta: '#ea76cb',
  cyan: '#179299',
  white: '#828282',
  brightBlack: '#6e6e75',
  brightRed: '#e64553',
  brightGreen: '#40a02b',
  brightYellow: '#fe640b',
  brightBlue: '#7287fd',
  brightMagenta: '#8839ef',
  brightCyan: '#04a5e5',
  brightWhite: '#54545b',
};

const getCssVariable = (name: string): string =>
  typeof document === 'undefined' ? '' : getComputedStyle(document.documentElement).getPropertyValue(name).trim();

export function buildTerminalTheme(theme: ResolvedTheme): ITheme {
  const isDark = theme === 'dark';
  const background = getCssVariable('--background') || (isDark ? '#1a1a23' : '#f5f5f5');
  const foreground = getCssVariable('--foreground') || (isDark ? '#eae7e2' : '#3d3d42');
  return {
    ...(isDark ? DARK_ANSI : LIGHT_ANSI),
    background,
    foreground,
    cursor: foreground,
    cursorAccent: background,
    selectionBackground: isDark ? '#264f78' : '#add6ff',
    selectionForeground: isDark ? '#ffffff' : '#000000',
  };
}
