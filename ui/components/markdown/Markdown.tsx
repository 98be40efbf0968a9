// Renders Markdown: the agent's replies while they stream, the user's messages, tool arguments and files.
import { clsx } from 'clsx';
import type { Element } from 'hast';
import type { Components } from 'hast-util-to-jsx-runtime';
import { useEffect, useId, useMemo, useReducer, useRef, type ComponentProps, type ComponentType } from 'react';
import { COPY_ROOT_ATTR } from '@/shared/constants/app';
import type { FileAttachment } from '@/shared/types/attachment';
import { MarkdownCode } from './CodeBlock';
import { makeMarkdownSpan } from './imageReferences';
import { KeepSelection } from './KeepSelection';
import './markdown.css';
import { WebImage } from './WebImage';
import { MarkdownLink } from './MarkdownLink';
import { MarkdownPre } from './MarkdownPre';
import { MarkdownView } from './markdownView';
import { createPipeline, type UrlTransform } from './pipeline';
import { SharedDefinitions } from './sharedDefinitions';
import { SteppedTree } from './steppedTree';
import { StreamedTree } from './streamedTree';
import { parseTyped } from './typedText';
import { filterUrl } from './urlFilter';
import { markAddresses } from './webAddresses';

/** The maximum length of the source. If it is longer, the rest is replaced with a notice. */
export const MAX_MARKDOWN_CHARS = 64_000;

/**
 * If nothing follows for this long, all of the streaming text is shown, even if its last line may still become a
 * definition.
 */
const PAUSE_MS = 300;

export interface MarkdownProps {
  /** The Markdown source. While it streams, text is only added at its end. */
  children: string;
  className?: string;
  /** Tighter spacing, for bubbles and cards. */
  compact?: boolean;
  /** For text that the user has typed: shows it as it is, except for code and tables. */
  typed?: boolean;
  /** Set while the text streams: only its end is parsed and rendered again, and new words fade in. */
  fadeInWords?: boolean;
  /** For text that may be as long as a book: shows the beginning immediately, and the rest step by step. */
  inSteps?: boolean;
  maxChars?: number;
  /** What the notice calls the text if it is truncated, for example "message". */
  truncatedSubject?: string;
  /** Replaces the components of elements, by tag name. Keep the object the same between renders. */
  components?: Readonly<Record<string, ComponentType<never>>>;
  /** Filters the URLs in the text. Keep the function the same between renders. */
  urlTransform?: UrlTransform;
  /** The images that the text may refer to, in order. Keep the list the same between renders. */
  imageReferences?: readonly FileAttachment[];
}

/** A wide table scrolls in its own box. */
export const MarkdownTable = ({ node: _node, ...attributes }: ComponentProps<'table'> & { node?: Element }) => (
  <div className="markdown-table">
    <table {...attributes} />
  </div>
);

const ELEMENTS: Components = {
  a: MarkdownLink,
  img: WebImage,
  pre: MarkdownPre,
  code: MarkdownCode,
  table: MarkdownTable,
};

const count = (chars: number): string => chars.toLocaleString('en-US');

export function Markdown({
  children: source,
  className,
  compact = false,
  typed = false,
  fadeInWords = false,
  inSteps = false,
  maxChars = MAX_MARKDOWN_CHARS,
  truncatedSubject = 'message',
  components,
  urlTransform = filterUrl,
  imageReferences,
}: MarkdownProps) {
  const id = useId();
  const view = useMemo(() => {
    const shared = new SharedDefinitions();
    const pipeline = createPipeline(urlTransform, id, imageReferences?.length, shared);
    if (typed) pipeline.parse = parseTyped;
    const pills = imageReferences && { span: makeMarkdownSpan(imageReferences) };
    const whole = new Set(Object.keys(components ?? {}));
    const tree = new (inSteps ? SteppedTree : StreamedTree)(pipeline, shared, whole);
    return new MarkdownView(tree, { ...ELEMENTS, ...pills, ...components } as Components);
  }, [components, urlTransform, id, typed, imageReferences, inSteps]);

  const box = useRef<HTMLDivElement>(null);
  const isCut = source.length > maxChars;
  const displayed = isCut ? source.slice(0, maxChars) : source;
  const marked = useMemo(() => (typed ? displayed : markAddresses(displayed)), [typed, displayed]);
  const rendered = view.render(marked, fadeInWords);
  const [, renderMore] = useReducer((steps: number) => steps + 1, 0);
  useEffect(() => {
    view.notifyShown();
    if (!view.isPartial) return;
    if (fadeInWords) {
      const pause = setTimeout(renderMore, PAUSE_MS);
      return () => clearTimeout(pause);
    }
    // The browser paints the existing blocks before the next step.
    const step = requestIdleCallback(renderMore, { timeout: 100 });
    return () => cancelIdleCallback(step);
  });
  return (
    <div ref={box} className={clsx('markdown', compact && 'markdown-compact', className)} {...{ [COPY_ROOT_ATTR]: '' }}>
      <KeepSelection box={box}>{rendered ?? <div className="markdown-verbatim">{displayed}</div>}</KeepSelection>
      {isCut && (
        <p className="markdown-cut">
          {`… ${truncatedSubject} truncated — showing ${count(maxChars)} of ${count(source.length)} characters`}
        </p>
      )}
    </div>
  );
}
