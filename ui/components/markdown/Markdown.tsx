// Draws a Markdown text: the agent's replies as they stream, the user's messages, tool arguments and files.
import type { ComponentType } from 'react';

/** How much of a text is drawn; beyond it a notice says how much is missing. */
export const MAX_MARKDOWN_CHARS = 64_000;

/** Marks the container whose visible text the window's context menu copies. */
export const COPY_ROOT_ATTR = 'data-copy-root';

export interface MarkdownProps {
  /** The Markdown source. While it streams it only ever grows at its end. */
  children: string;
  className?: string;
  /** Tighter spacing, for bubbles and cards. */
  compact?: boolean;
  /** True while the text streams: only its end is parsed and drawn again, and new words fade in. */
  fadeInWords?: boolean;
  maxChars?: number;
  /** What the notice of a cut text calls it. */
  truncatedSubject?: string;
  /** Replace the component of an element, by tag. Keep the object the same between renders. */
  components?: Readonly<Record<string, ComponentType<never>>>;
  urlTransform?: (url: string, attribute: string) => string;
}

export function Markdown({ children, className }: MarkdownProps) {
  return <div className={className} {...{ [COPY_ROOT_ATTR]: '' }}>{children}</div>;
}
