// Colours code blocks that name a language. Their colours are set in markdown.css from the theme.
import type { Element, Nodes, Root } from 'hast';
import dockerfile from 'highlight.js/lib/languages/dockerfile';
import powershell from 'highlight.js/lib/languages/powershell';
import { common, createLowlight } from 'lowlight';

/** Made for the first code that names a language: all the grammars would hold up the start. */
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

/** One line of 5,000 characters, or a hundred of 500. */
const MAX_STEPS = 25_000_000;

/** A grammar may start anew at each character of a line, or of a stretch without any sign, and read on to its end. */
function isTooSlow(code: string): boolean {
  const steps = (stretches: string[]) => stretches.reduce((sum, { length }) => sum + length ** 2, 0);
  return Math.max(steps(code.split('\n')), steps(code.split(/[^\w\s]/))) > MAX_STEPS;
}

function highlightCode(pre: Element, code: Element): void {
  const text = code.children[0];
  if (text?.type !== 'text') return;
  // The tree ends every block with a line break that the source's last line does not have.
  text.value = text.value.replace(/\n$/, '');
  const language = codeLanguage(code);
  if (language === undefined) return;
  // Shown above the block by the style sheet, so that it is no part of the text.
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
