// The stages from Markdown text to an HTML tree. Their order matters; raw HTML in the source is only ever text.
import type { Nodes as HtmlNode, Root as HtmlRoot } from 'hast';
import type { Nodes as MarkdownNode, Root as MarkdownRoot } from 'mdast';
import remarkEmoji from 'remark-emoji';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import remarkRehype from 'remark-rehype';
import { unified, type PluggableList } from 'unified';
import { rehypeEmojiShortcodeGuardCleanup, remarkEmojiShortcodeGuard } from './emojiGuard';
import { rehypeHighlight } from './highlight';

export type UrlTransform = (url: string, attribute: string) => string;

const URL_ATTRIBUTES = ['href', 'src', 'cite'];

/** The stages on the HTML tree that do not depend on time; the word fade comes after them, part by part. */
export const buildRehypePlugins = (): PluggableList => [rehypeEmojiShortcodeGuardCleanup, rehypeHighlight];

/** Far beyond what anybody writes, and far below what would overflow the stack of a later stage or of the browser. */
const MAX_DEPTH = 100;

function remarkDepthLimit() {
  const visit = (node: MarkdownNode, depth: number): void => {
    if (depth > MAX_DEPTH) throw new RangeError('The text is nested too deeply.');
    if ('children' in node) for (const child of node.children) visit(child, depth + 1);
  };
  return (tree: MarkdownRoot): void => visit(tree, 0);
}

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

/** Raw HTML shows as it was written; a block of it becomes a paragraph that keeps its lines. */
function rehypeRawText() {
  const visit = (node: HtmlNode): void => {
    if (!('children' in node)) return;
    node.children = node.children.map((child) => {
      if (child.type !== 'raw') {
        visit(child);
        return child;
      }
      const text = { type: 'text' as const, value: child.value };
      if (node.type !== 'root') return text;
      const properties = { className: ['markdown-verbatim'] };
      return { type: 'element' as const, tagName: 'p', properties, children: [text], position: child.position };
    }) as typeof node.children;
  };
  return visit;
}

export interface Pipeline {
  parse(source: string): MarkdownRoot;
  toHtml(tree: MarkdownRoot, source: string): HtmlRoot;
}

const createProcessor = (urlTransform: UrlTransform, idPrefix: string) =>
  unified()
    .use(remarkParse)
    .use(remarkGfm)
    .use(remarkDepthLimit)
    .use(remarkEmojiShortcodeGuard)
    .use(remarkEmoji)
    .use(remarkRehype, { allowDangerousHtml: true, clobberPrefix: `${idPrefix}-` })
    .use(buildRehypePlugins())
    .use(rehypeUrls, urlTransform)
    .use(rehypeRawText)
    .freeze();

/** `idPrefix` keeps the footnotes of one text apart from those of another on the same page. */
export function createPipeline(urlTransform: UrlTransform, idPrefix: string): Pipeline {
  // Built with the first use: many texts are never drawn.
  let processor: ReturnType<typeof createProcessor> | undefined;
  const get = () => (processor ??= createProcessor(urlTransform, idPrefix));
  return {
    parse: (source) => get().parse(source),
    toHtml: (tree, source) => get().runSync(tree, source),
  };
}
