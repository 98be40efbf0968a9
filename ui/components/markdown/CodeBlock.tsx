// Code in Markdown: code blocks in a frame with a copy button, and inline code.
import { clsx } from 'clsx';
import type { Element, Nodes } from 'hast';
import { createContext, useContext, useRef, type ComponentProps, type ReactNode } from 'react';
import { CopyIconButton } from '@/ui/foundation/kit/CopyIconButton';
import { SelectionEnd } from '@/ui/foundation/kit/SelectionEnd';
import { FileMentionLink } from './FileMentionLink';
import { parseMentionAsFileRef } from './fileReferences';

/** True inside a code block. */
export const InsidePreContext = createContext(false);

interface CodeBlockPreProps extends ComponentProps<'pre'> {
  /** Shown in the corner, before the copy button. */
  cornerActions?: ReactNode;
  rootClassName?: string;
  testId?: string;
}

export function CodeBlockPre({ children, cornerActions, rootClassName, testId, ...attributes }: CodeBlockPreProps) {
  const pre = useRef<HTMLPreElement>(null);
  return (
    <InsidePreContext value={true}>
      <div className={clsx('markdown-block', rootClassName)} data-testid={testId}>
        <pre {...attributes} ref={pre}>
          {children}
        </pre>
        <SelectionEnd />
        <div className="markdown-block-actions shown-on-hover">
          {cornerActions}
          <CopyIconButton label="Copy code" getText={() => pre.current?.textContent ?? ''} />
        </div>
      </div>
    </InsidePreContext>
  );
}

/** Returns the text of a node without its markup. */
export const textOf = (node: Nodes | undefined): string =>
  node && 'children' in node ? node.children.map(textOf).join('') : node && 'value' in node ? node.value : '';

export function MarkdownCode({ node, className, ...attributes }: ComponentProps<'code'> & { node?: Element }) {
  const isBlock = useContext(InsidePreContext);
  const code = <code {...attributes} className={clsx(isBlock ? 'hljs' : 'markdown-inline-code', className)} />;
  const file = isBlock ? undefined : parseMentionAsFileRef(textOf(node));
  return file ? <FileMentionLink {...file}>{code}</FileMentionLink> : code;
}
