// The colours that a diagram takes from the current theme.
import type { MermaidThemeTokens } from './protocol';

const PALETTE = ['--accent', '--success', '--attention', '--code-keyword', '--muted-foreground', '--destructive'];

const rootStyle = (): CSSStyleDeclaration => getComputedStyle(document.documentElement);

function readThemeToken(style: CSSStyleDeclaration, name: string): string {
  const value = style.getPropertyValue(name).trim();
  if (!value) console.warn(`[mermaid] ${name} is empty; it is set in ui/theme.css`);
  return value;
}

export function readMermaidThemeTokens(): MermaidThemeTokens {
  const style = rootStyle();
  return {
    card: readThemeToken(style, '--surface'),
    foreground: readThemeToken(style, '--foreground'),
    background: readThemeToken(style, '--background'),
    border: readThemeToken(style, '--border'),
    muted: readThemeToken(style, '--code'),
    nodeBorder: readThemeToken(style, '--border-emphasis'),
    line: readThemeToken(style, '--muted-foreground'),
  };
}

export const readThemePalette = (): string[] => PALETTE.map((name) => readThemeToken(rootStyle(), name));

export const readThemeBackground = (): string => readThemeToken(rootStyle(), '--background');
