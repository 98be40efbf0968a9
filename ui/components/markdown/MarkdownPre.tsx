// A code block in Markdown, or the diagram that it describes.
import type { Element } from 'hast';
import type { ComponentProps } from 'react';
import { CodeBlockPre } from './CodeBlock';
import { extractMermaidSource, MERMAID_LIMIT_VALUE, readMermaidClaim } from './mermaid/claim';
import { DIAGRAM_LIMIT_REASON } from './mermaid/limits';
import { MermaidDiagram } from './mermaid/MermaidDiagram';

export function MarkdownPre({ node, ...attributes }: ComponentProps<'pre'> & { node?: Element }) {
  const claim = node && readMermaidClaim(node);
  const source = claim ? extractMermaidSource(node) : null;
  if (source === null) return <CodeBlockPre {...attributes} />;
  const guardReason = claim === MERMAID_LIMIT_VALUE ? DIAGRAM_LIMIT_REASON : undefined;
  return <MermaidDiagram source={source} guardReason={guardReason} />;
}
