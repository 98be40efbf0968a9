// The two messages between the page and the frame that draws its diagrams.
import type { RENDER_REQUEST_TYPE, RENDER_RESULT_TYPE } from './limits';

export const TOKEN_KEYS = ['card', 'foreground', 'background', 'border', 'muted', 'nodeBorder', 'line'] as const;

/** The frame reads no styles of the page, so each request brings its colours. */
export type MermaidThemeTokens = Record<(typeof TOKEN_KEYS)[number], string>;

export type MermaidTheme = 'light' | 'dark';

export interface MermaidRenderRequest {
  type: typeof RENDER_REQUEST_TYPE;
  /** Unique for the life of the page. */
  id: number;
  source: string;
  theme: MermaidTheme;
  tokens: MermaidThemeTokens;
  /** Colours that tell slices, branches and sections apart. The first marks what is active, the last what is critical. */
  palette?: string[];
}

export type MermaidRenderResult = { type: typeof RENDER_RESULT_TYPE; id: number } & (
  | { svg: string }
  | { error: string }
);
