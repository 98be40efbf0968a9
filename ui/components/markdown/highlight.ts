// Colours code blocks that name a language. Their colours are set in markdown.css from the theme.
import type { Element, Nodes, Root } from 'hast';
import dockerfile from 'highlight.js/lib/languages/dockerfile';
import powershell from 'highlight.js/lib/languages/powershell';
import { common, createLowlight } from 'lowlight';

const lowlight = createLowlight({ ...common, dockerfile, powershell });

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

function highlightCode(pre: Element, code: Element): void {
  const text = code.children[0];
  if (text?.type !== 'text') return;
  // The tree ends every block with a line break that the source's last line does not have.
  text.value = text.value.replace(/\n$/, '');
  const language = codeLanguage(code);
  if (language === undefined) return;
  // Shown above the block by the style sheet, so that it is no part of the text.
  pre.properties.dataLanguage = language;
  if (!lowlight.registered(language)) return;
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
