// A diagram in Markdown: an empty space while it is being drawn, then the picture, or the source and an error.
import { TriangleAlert } from 'lucide-react';
import { memo, useEffect, useState, type ReactNode } from 'react';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { useLightboxStore } from '@/ui/foundation/stores/lightboxStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { CodeBlockPre } from '../CodeBlock';
import { renderCodeText } from '../invisibleInCode';
import { DiagramCopyMenu } from './DiagramCopyMenu';
import { MAX_MERMAID_SOURCE_CHARS, SOURCE_TOO_LARGE_REASON } from './limits';
import type { MermaidTheme } from './protocol';
import { renderMermaid } from './renderClient';
import { scrubMermaidSvg } from './svg';

/**
 * Requests a picture of one source in the current theme and keeps the latest finished outcome in
 * state. Each outcome records the source and theme it was made for, so nothing has to be cleared
 * when the props change: renderDiagram compares them and hides an outcome of another source, but
 * keeps one of another theme until its replacement arrives. A guard reason skips the request and
 * is shown as a failure.
 */
type DiagramOutcome = { source: string; theme: MermaidTheme } & (
  | { failed?: false; svg: string }
  | { failed: true; error: string }
);

interface MermaidDiagramProps {
  source: string;
  /** Why the diagram must not be drawn. */
  guardReason?: string;
}

export const MermaidDiagram = memo(function MermaidDiagram({ source, guardReason }: MermaidDiagramProps) {
  const theme = useUiStore((state) => state.resolvedTheme);
  // A reason from the caller takes precedence over the size check. A source of exactly 20,000
  // characters is still drawn, one of 20,001 is not.
  const guard = guardReason ?? (source.length > MAX_MERMAID_SOURCE_CHARS ? SOURCE_TOO_LARGE_REASON : undefined);
  const [outcome, setOutcome] = useState<DiagramOutcome>();

  useEffect(() => {
    if (guard !== undefined) return undefined;
    let isWanted = true;
    // The SVG is scrubbed before it is stored, so the inline picture, the full-screen view and the
    // copy menu all use the same scrubbed markup.
    renderMermaid(source, theme).then(
      (svg) => isWanted && setOutcome({ source, theme, svg: scrubMermaidSvg(svg) }),
      (error: unknown) => isWanted && setOutcome({ source, theme, failed: true, error: errorMessage(error) }),
    );
    // This does not cancel the request, it only makes its result count for nothing. If the theme
    // goes from light to dark while the light picture is pending, the late picture can't replace
    // the dark one.
    return () => {
      isWanted = false;
    };
  }, [source, theme, guard]);

  // The guard's failure is built during rendering instead of being stored, so it shows from the
  // first render and goes away as soon as the guard does.
  return renderDiagram(guard === undefined ? outcome : { source, theme, failed: true, error: guard }, source, theme);
});

function renderDiagram(outcome: DiagramOutcome | undefined, source: string, theme: MermaidTheme): ReactNode {
  // This also covers the time before the first outcome, because undefined never equals a source.
  if (outcome?.source !== source) return <div className="markdown-diagram" aria-busy />;
  if (outcome.failed) {
    return (
      <CodeBlockPre cornerActions={<MermaidErrorBadge error={outcome.error} />}>
        <code>{renderCodeText(source)}</code>
      </CodeBlockPre>
    );
  }
  // After a change of theme the old picture stays visible and is marked as busy, so the diagram
  // does not collapse to an empty space in between.
  return (
    <div className="markdown-diagram" aria-busy={outcome.theme !== theme}>
      <button
        type="button"
        aria-label="Open diagram full screen"
        className="markdown-diagram-picture"
        onClick={() => openFullScreen(outcome.svg)}
      >
        <span aria-hidden className="contents" dangerouslySetInnerHTML={{ __html: outcome.svg }} />
      </button>
      <DiagramCopyMenu source={source} svg={outcome.svg} className="markdown-diagram-menu size-7 p-0" />
    </div>
  );
}

/**
 * Called from a click, so it reads the store once with getState and does not subscribe the diagram
 * to the lightbox.
 */
function openFullScreen(svg: string): void {
  const title = 'Mermaid diagram';
  useLightboxStore
    .getState()
    .open([{ id: 'mermaid-diagram', title, alt: title, source: { kind: 'svg', svg } }], 0, 'viewport');
}

/**
 * The label stays the same for every error, and the specific reason is in the tooltip.
 */
function MermaidErrorBadge({ error }: { error: string }) {
  return (
    // The tooltip keeps whitespace, because a syntax error marks its position with a caret on the next line.
    <Tooltip
      content={`Diagram could not be rendered: ${error}`}
      contentClassName="max-w-[min(36rem,90vw)] font-mono whitespace-pre-wrap"
    >
      <button
        type="button"
        aria-label="Diagram could not be rendered"
        className="grid size-7 place-items-center rounded-md text-attention"
      >
        <TriangleAlert className="size-3.5" />
      </button>
    </Tooltip>
  );
}
