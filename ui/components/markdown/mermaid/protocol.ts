// The two messages between the page and the frame that draws its diagrams.
import type { RENDER_REQUEST_TYPE, RENDER_RESULT_TYPE } from './limits';

export const TOKEN_KEYS = ['card', 'foreground', 'background', 'border', 'muted', 'nodeBorder', 'line'] as const;

/** The frame can't read the page's styles, so each request contains the colours. */
export type MermaidThemeTokens = Record<(typeof TOKEN_KEYS)[number], string>;

export type MermaidTheme = 'light' | 'dark';

export interface MermaidRenderRequest {
  type: typeof RENDER_REQUEST_TYPE;
  /** Unique until the page is reloaded. */
  id: number;
  source: string;
  theme: MermaidTheme;
  tokens: MermaidThemeTokens;
  /**
   * Colours that distinguish slices, branches and sections. The first one also marks active items, the last one
   * critical ones.
   */
  palette?: string[];
}

export type MermaidRenderResult = { type: typeof RENDER_RESULT_TYPE; id: number } & (
  | { svg: string }
  | { error: string }
);
