// Shows invisible characters in code as escapes, because they could make it run differently than it reads. Copied code
// still contains the characters themselves.
import type { Element, ElementContent, Root } from 'hast';
import { toJsxRuntime } from 'hast-util-to-jsx-runtime';
import { Fragment, type ReactNode } from 'react';
import { jsx, jsxs } from 'react/jsx-runtime';
import { showInvisibleCharacters, splitAtInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { readMermaidClaim } from './mermaid/claim';

/** The style sheet shows the escapes instead of the characters. */
const withEscapes = (code: string): ElementContent[] =>
  splitAtInvisibleCharacters(code).map((value, index) => {
    const text: ElementContent = { type: 'text', value };
    if (index % 2 === 0) return text;
    const properties = { dataEscape: showInvisibleCharacters(value) };
    return { type: 'element', tagName: 'span', properties, children: [text] };
  });

export const renderCodeText = (code: string): ReactNode =>
  toJsxRuntime({ type: 'root', children: withEscapes(code) }, { Fragment, jsx, jsxs });

export function rehypeInvisibleInCode() {
  const visit = (parent: Root | Element, isInCode: boolean): void => {
    parent.children = parent.children.flatMap((child) => {
      if (child.type === 'text' && isInCode) return withEscapes(child.value);
      // The source of a diagram must remain a single text.
      if (child.type === 'element' && !readMermaidClaim(child)) visit(child, isInCode || child.tagName === 'code');
      return child;
    }) as ElementContent[];
  };
  return (tree: Root): void => visit(tree, false);
}
