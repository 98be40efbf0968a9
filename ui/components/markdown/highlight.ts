// Highlights code blocks that name a language. markdown.css takes the colours from the theme.
import type { Element, Nodes, Root } from 'hast';
import dockerfile from 'highlight.js/lib/languages/dockerfile';
import powershell from 'highlight.js/lib/languages/powershell';
import { common, createLowlight } from 'lowlight';

/** Created for the first code that names a language, because loading all grammars would slow down startup. */
let highlighter: ReturnType<typeof createLowlight> | undefined;
const getHighlighter = () => (highlighter ??= createLowlight({ ...common, dockerfile, powershell }));

const classNames = (element: Element): (string | number)[] => {
  const names = element.properties.className;
  return Array.isArray(names) ? names : [];
};

function codeLanguage(code: Element): string | undefined {
  return classNames(code)
    .map(String)
    .find((name) => name.startsWith('language-'))
    ?.slice('language-'.length);
}

/** Reached by one line of 5,000 characters, or by a hundred lines of 500. */
const MAX_STEPS = 25_000_000;

/**
 * Assumes the worst case: the grammar tries to match at each character of a line, or of a passage without punctuation,
 * and reads to the end of it each time.
 */
function isTooSlow(code: string): boolean {
  const steps = (stretches: string[]) => stretches.reduce((sum, { length }) => sum + length ** 2, 0);
  return Math.max(steps(code.split('\n')), steps(code.split(/[^\w\s]/))) > MAX_STEPS;
}

function highlightCode(pre: Element, code: Element): void {
  const text = code.children[0];
  if (text?.type !== 'text') return;
  // The tree ends every block with a line break, which the source's last line doesn't have.
  text.value = text.value.replace(/\n$/, '');
  const language = codeLanguage(code);
  if (language === undefined) return;
  // The style sheet shows the language above the block, so that it isn't part of the text.
  pre.properties.dataLanguage = language;
  const lowlight = getHighlighter();
  if (!lowlight.registered(language) || isTooSlow(text.value)) return;
  code.children = lowlight.highlight(language, text.value).children as Element['children'];
}

export function rehypeHighlight() {
  const visit = (node: Nodes, parent?: Nodes): void => {
    if (node.type === 'element' && node.tagName === 'code' && parent?.type === 'element' && parent.tagName === 'pre') {
      highlightCode(parent, node);
    } else if ('children' in node) {
      for (const child of node.children) visit(child, node);
    }
  };
  return (tree: Root): void => visit(tree);
}
