// The stages that turn Markdown into an HTML tree. Their order matters. Raw HTML in the source always stays text.
import type { Element, ElementContent, Nodes as HtmlNode, Root as HtmlRoot } from 'hast';
import type { Html, Parents, Root as MarkdownRoot, Table } from 'mdast';
import remarkCjkFriendly from 'remark-cjk-friendly/parseOnly';
import remarkEmoji from 'remark-emoji';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import remarkRehype, { defaultHandlers } from 'remark-rehype';
import { unified, type PluggableList } from 'unified';
import { rehypeEmojiShortcodeGuardCleanup, remarkEmojiShortcodeGuard } from './emojiGuard';
import { rehypeHighlight } from './highlight';
import { rehypeImageReferences } from './imageReferences';
import { rehypeInvisibleInCode } from './invisibleInCode';
import { codeWithFenceState, rehypeMermaidBlocks } from './mermaid/claim';
import { remarkSourceMarks, remarkWordAsterisk } from './parserExtensions';
import { remarkLimits } from './parserLimits';
import type { SharedDefinitions } from './sharedDefinitions';
import { remarkAddressCleanup } from './webAddresses';

export type UrlTransform = (url: string, attribute: string) => string;

const URL_ATTRIBUTES = ['href', 'src', 'cite'];

/**
 * The stages for the HTML tree that don't depend on the time. The word fade runs after them, separately for each part.
 */
export const buildRehypePlugins = (): PluggableList => [
  rehypeEmojiShortcodeGuardCleanup,
  rehypeMermaidBlocks,
  rehypeHighlight,
  rehypeInvisibleInCode,
];

function rehypeUrls(transform: UrlTransform) {
  const visit = (node: HtmlNode): void => {
    if (node.type === 'element') {
      for (const name of URL_ATTRIBUTES) {
        const url = node.properties[name];
        if (typeof url === 'string') node.properties[name] = transform(url, name);
      }
    }
    if ('children' in node) node.children.forEach(visit);
  };
  return visit;
}

/** With kerning, the browser takes minutes to wrap an extremely long word that repeats one letter. */
const hasEndlessWord = (node: HtmlNode): boolean =>
  node.type === 'text' && node.value.length > 5000 && /\S{5000}/.test(node.value);

/** A number, a price, a date, or a few of them, such as "+12 −3". */
const FIGURES = /^[\d\s.,:/%+−–\p{Sc}-]{1,24}$/u;

const lengthOf = (node: ElementContent): number =>
  'value' in node ? node.value.length : node.children.reduce((sum, child) => sum + lengthOf(child), 0);

/** Keeps figures on one line. In a table that is too wide, the browser would also break long text after each word. */
function cellStyle(cell: Element): string | undefined {
  const [text, ...rest] = cell.children;
  if (rest.length === 0 && text?.type === 'text' && FIGURES.test(text.value)) return 'white-space: nowrap';
  return lengthOf(cell) > 30 ? 'min-width: 120px' : undefined;
}

/** Tells the style sheet how many digits the highest number of a list has, if they need more than the usual space. */
export function listStyle(list: Element, items: readonly Element[]): string | undefined {
  let next = Number(list.properties.start ?? 1);
  let highest = next;
  for (const { properties } of items) {
    const number = Number(properties.value ?? next);
    highest = Math.max(highest, number);
    next = number + 1;
  }
  const { length } = String(highest);
  return length > 2 ? `--digits: ${length}` : undefined;
}

/** Keeps only the numbers to which the browser wouldn't count by itself, such as "3. April" after "12. March". */
function removeCountedNumbers(list: Element, items: readonly Element[]): void {
  let next = Number(list.properties.start ?? 1);
  for (const { properties } of items) {
    const number = Number(properties.value);
    // Many authors write "1." before every item.
    if (number === next || (number === 1 && next === 2)) delete properties.value;
    next = number + 1;
  }
}

/**
 * Lets the browser choose each paragraph's text direction, keeps the columns of tables readable, and gives the
 * checkboxes of tasks an accessible name.
 */
function rehypeReadable() {
  const visit = (node: HtmlNode): void => {
    if (node.type === 'element') {
      const isTask = String(node.properties.className) === 'task-list-item';
      if (isTask || /^(?:p|h\d)$/.test(node.tagName)) node.properties.dir = 'auto';
      if (node.tagName === 'td') node.properties.style = cellStyle(node);
      if (node.tagName === 'ol') {
        const items = node.children.filter((child) => child.type === 'element');
        removeCountedNumbers(node, items);
        node.properties.style = listStyle(node, items);
      }
      if (node.tagName === 'input') node.properties.ariaLabel = node.properties.checked ? 'Done' : 'To do';
      if (node.children.some(hasEndlessWord)) node.properties.style = 'font-kerning: none';
    }
    if ('children' in node) node.children.forEach(visit);
  };
  return visit;
}

/** Shows raw HTML as it was written. A block of it becomes a paragraph that keeps its line breaks. */
function htmlAsText(_state: unknown, { value, position }: Html, parent: Parents | undefined): ElementContent {
  const text = { type: 'text' as const, value };
  if (parent && !['root', 'blockquote', 'listItem'].includes(parent.type)) return text;
  return {
    type: 'element',
    tagName: 'p',
    properties: { className: ['markdown-verbatim'] },
    children: [text],
    position,
  };
}

/** Shows surplus cells in the last column. Most of them come from a "|" in code, such as `string | undefined`. */
function wholeTable(state: Parameters<typeof defaultHandlers.table>[0], table: Table): Element {
  for (const { children: cells } of table.children) {
    for (const { children } of cells.splice(table.align!.length))
      if (children.length > 0) cells.at(-1)!.children.push({ type: 'text', value: ' | ' }, ...children);
  }
  return defaultHandlers.table(state, table);
}

export interface Pipeline {
  parse(source: string): MarkdownRoot;
  toHtml(tree: MarkdownRoot, source: string): HtmlRoot;
}

const createProcessor = (
  urlTransform: UrlTransform,
  idPrefix: string,
  imageCount?: number,
  shared?: SharedDefinitions,
) =>
  unified()
    .use(remarkParse)
    // Otherwise, "5~7 mm or 8~9 mm" would lose its tildes.
    .use(remarkGfm, { singleTilde: false })
    .use(remarkCjkFriendly)
    .use(remarkWordAsterisk)
    .use(remarkSourceMarks)
    .use(remarkLimits)
    .use(remarkAddressCleanup)
    .use(remarkEmojiShortcodeGuard)
    .use(remarkEmoji)
    .use(function sharedDefinitions() {
      return shared?.addTo(this);
    })
    .use(remarkRehype, {
      handlers: {
        code: codeWithFenceState,
        html: htmlAsText,
        table: wholeTable,
        ...(shared && { footnoteReference: shared.footnoteReference }),
      },
      clobberPrefix: `${idPrefix}-`,
    })
    .use(buildRehypePlugins())
    .use(imageCount === undefined ? [] : [[rehypeImageReferences, imageCount]])
    .use(rehypeUrls, urlTransform)
    .use(rehypeReadable)
    .freeze();

/**
 * `idPrefix` keeps the footnotes of different messages on the page apart. With an `imageCount`, the text may refer to
 * images. Text that is parsed in pieces needs `shared` definitions.
 */
export function createPipeline(
  urlTransform: UrlTransform,
  idPrefix: string,
  imageCount?: number,
  shared?: SharedDefinitions,
): Pipeline {
  // Created on first use, because many pipelines are never used.
  let processor: ReturnType<typeof createProcessor> | undefined;
  const get = () => (processor ??= createProcessor(urlTransform, idPrefix, imageCount, shared));
  return {
    parse: (source) => get().parse(source),
    toHtml: (tree, source) => get().runSync(tree, source),
  };
}
