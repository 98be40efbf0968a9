// Converts a document to Markdown.
import type {
  BlockContent,
  DefinitionContent,
  Link,
  ListItem,
  Paragraph,
  PhrasingContent,
  RootContent,
  TableRow,
  Text,
} from 'mdast';
import { gfmToMarkdown } from 'mdast-util-gfm';
import { toMarkdown } from 'mdast-util-to-markdown';
import { ITEM_LABEL_URL } from '../markdown/PreviewListItem';
import type {
  DocAsset,
  DocBlock,
  DocInline,
  DocLinkTarget,
  DocList,
  DocModel,
  DocStyle,
  DocTableSlot,
} from './documentModel';
import { itemLabel } from './itemLabel';

interface LinkedModel extends DocModel {
  targets: ReturnType<typeof findTargets>;
}

type Block = BlockContent | DefinitionContent;
type Depth = 1 | 2 | 3 | 4 | 5 | 6;

const literal = (value: string): Text => ({ type: 'text', value });

const clampDepth = (level = 1): Depth => Math.min(6, Math.max(1, level)) as Depth;

// ---- Links within the document

const flatten = (inlines: readonly DocInline[] = []): DocInline[] =>
  inlines.flatMap((inline) => [inline, ...flatten(inline.content)]);

const anchorsIn = ({ anchor, content }: DocBlock): string[] =>
  [anchor, ...flatten(content).map((inline) => inline.anchor)].filter((name) => name !== undefined);

/** Includes the blocks inside other blocks. */
const allBlocks = (blocks: readonly DocBlock[] = []): DocBlock[] =>
  blocks.flatMap((block) => [
    block,
    ...allBlocks(block.blocks),
    ...(block.list?.items ?? []).flatMap((item) => allBlocks(item.blocks)),
    ...(block.table?.grid ?? []).flat().flatMap(({ cell }) => allBlocks(cell?.blocks)),
  ]);

/** Returns the anchors in the document to which its links lead. */
function findTargets({ blocks, notes }: DocModel): ReadonlySet<string> {
  const all = allBlocks([...blocks, ...notes.flatMap((note) => note.blocks)]);
  const linked = new Set(all.flatMap(({ content }) => flatten(content).map(({ target }) => target?.value)));
  return new Set(all.flatMap(anchorsIn).filter((anchor) => linked.has(anchor)));
}

/**
 * Marks the targets of links with links that have no text. Put them at the start of a block, because a link can't
 * contain another one.
 */
const mapAnchors = (blocks: readonly DocBlock[], { targets }: LinkedModel): Link[] =>
  blocks
    .flatMap(anchorsIn)
    .filter((anchor) => targets.has(anchor))
    .map((anchor) => ({ type: 'link', url: `#${anchor}`, children: [] }));

// ---- Text

/** Returns the URL for a link, or undefined if it leads nowhere or its scheme isn't allowed. */
function linkUrl(target: DocLinkTarget | undefined, { targets }: LinkedModel): string | undefined {
  if (!target) return undefined;
  if (target.kind === 'anchor') return targets.has(target.value) ? `#${target.value}` : undefined;
  if (target.kind === 'relative') return `./${target.value}`;
  return /^(?:https?|mailto):/i.test(target.value) ? target.value : undefined;
}

const SLICE_BYTES = 32_768;

function assetDataUrl({ mediaType, data }: DocAsset): string {
  let characters = '';
  for (let start = 0; start < data.length; start += SLICE_BYTES) {
    // Spreading the bytes into arguments takes three times as long.
    characters += Reflect.apply(String.fromCharCode, null, data.subarray(start, start + SLICE_BYTES)) as string;
  }
  return `data:${mediaType};base64,${btoa(characters)}`;
}

function mapImage({ alt = '', source }: DocInline, model: LinkedModel): PhrasingContent {
  const asset = source?.kind === 'asset' ? model.assets.find(({ id }) => id === source.assetId) : undefined;
  if (asset) return { type: 'image', alt, url: assetDataUrl(asset) };
  const url = source?.kind === 'external' ? linkUrl({ kind: 'external', value: source.url ?? '' }, model) : undefined;
  return url ? { type: 'image', alt, url } : literal(alt);
}

function styled(text: string, style: DocStyle = {}): PhrasingContent {
  if (style.code) return { type: 'inlineCode', value: text };
  let node: PhrasingContent = literal(text);
  if (style.italic) node = { type: 'emphasis', children: [node] };
  if (style.bold) node = { type: 'strong', children: [node] };
  if (style.strike) node = { type: 'delete', children: [node] };
  return node;
}

function mapInline(inline: DocInline, model: LinkedModel): PhrasingContent[] {
  const { kind, text = '', noteId } = inline;
  switch (kind) {
    case 'text':
      return text ? [styled(text, inline.style)] : [];
    case 'link': {
      const children = mapInlines(inline.content, model);
      const url = linkUrl(inline.target, model);
      return url === undefined ? children : [{ type: 'link', url, children }];
    }
    case 'image':
      return [mapImage(inline, model)];
    case 'math':
      return text ? [literal(`$${text}$`)] : [];
    case 'lineBreak':
      return [{ type: 'break' }];
    case 'noteRef':
      return noteId ? [{ type: 'footnoteReference', identifier: noteId, label: noteId }] : [];
    case 'checkbox':
      return [literal(inline.checked ? '[x]' : '[ ]')];
    default:
      return [];
  }
}

/**
 * Joins neighbouring runs that have the same style, because a document may split a word into many runs, and two
 * adjacent Markdown marks would be read as text.
 */
function joinNeighbours(nodes: readonly PhrasingContent[]): PhrasingContent[] {
  const joined: PhrasingContent[] = [];
  for (const node of nodes) {
    const last = joined.at(-1);
    if ((node.type === 'text' || node.type === 'inlineCode') && last?.type === node.type) {
      joined[joined.length - 1] = { ...last, value: last.value + node.value };
    } else if (
      (node.type === 'emphasis' || node.type === 'strong' || node.type === 'delete') &&
      last?.type === node.type
    ) {
      joined[joined.length - 1] = { ...last, children: joinNeighbours([...last.children, ...node.children]) };
    } else {
      joined.push(node);
    }
  }
  return joined;
}

const mapInlines = (inlines: readonly DocInline[] = [], model: LinkedModel): PhrasingContent[] =>
  joinNeighbours(inlines.flatMap((inline) => mapInline(inline, model)));

// ---- Blocks

/** Drops line breaks at the end, because they would be shown as a backslash. */
function mapParagraph(block: DocBlock, model: LinkedModel): Paragraph {
  const children = [...mapAnchors([block], model), ...mapInlines(block.content, model)];
  return { type: 'paragraph', children: children.slice(0, children.findLastIndex(({ type }) => type !== 'break') + 1) };
}

function mapListItem(list: DocList, index: number, model: LinkedModel): ListItem {
  const children = mapBlocks(list.items[index]!.blocks, model);
  const label = itemLabel(list, index);
  if (label !== undefined) {
    const link: Link = { type: 'link', url: ITEM_LABEL_URL, children: label ? [literal(label)] : [] };
    const first = children[0];
    if (first?.type === 'paragraph' || first?.type === 'heading') {
      children[0] = { ...first, children: [link, ...joinNeighbours([literal(' '), ...first.children])] };
    } else {
      children.unshift({ type: 'paragraph', children: [link] });
    }
  }
  if (children.length === 0) children.push({ type: 'paragraph', children: [] });
  return { type: 'listItem', spread: false, children };
}

/** Writes blocks on one line. The items of lists keep their bullets and numbers. */
function mapToLine(blocks: readonly DocBlock[], model: LinkedModel): PhrasingContent[] {
  const parts = blocks.flatMap(({ content, list }) => {
    if (!list) return [mapInlines(content, model)];
    return list.items.map((item, index) => {
      const label = itemLabel(list, index) ?? (list.marker === 'bullet' ? '•' : `${(list.start ?? 1) + index}.`);
      return [literal(label && `${label} `), ...mapToLine(item.blocks, model)];
    });
  });
  return parts.flatMap((part, index) => (index > 0 ? [literal(' '), ...part] : part));
}

/** Leaves out inner tables, which `mapTable` writes. */
function mapCellContent(blocks: readonly DocBlock[], model: LinkedModel): PhrasingContent[] {
  const own = blocks.filter(({ kind }) => kind !== 'table');
  return [...mapAnchors(allBlocks(own), model), ...joinNeighbours(mapToLine(own, model))];
}

const mapRow = (slots: readonly DocTableSlot[], model: LinkedModel): TableRow => ({
  type: 'tableRow',
  children: slots.map(({ kind, cell }) => ({
    type: 'tableCell',
    children: kind === 'origin' && cell ? mapCellContent(cell.blocks, model) : [],
  })),
});

/** A table can't contain another one in Markdown, so the inner one follows it. */
function mapTable({ grid }: NonNullable<DocBlock['table']>, model: LinkedModel): Block[] {
  const inner = grid.flat().flatMap(({ cell }) => cell?.blocks.filter(({ kind }) => kind === 'table') ?? []);
  return [{ type: 'table', children: grid.map((row) => mapRow(row, model)) }, ...mapBlocks(inner, model)];
}

function mapBlock(block: DocBlock, model: LinkedModel): Block | Block[] | undefined {
  const { kind, list, table, text = '' } = block;
  switch (kind) {
    case 'heading':
      return { ...mapParagraph(block, model), type: 'heading', depth: clampDepth(block.level) };
    case 'paragraph':
      return mapParagraph(block, model);
    case 'rule':
      return { type: 'thematicBreak' };
    case 'codeBlock':
      return { type: 'code', lang: block.lang, value: text };
    case 'math':
      return mapParagraph({ kind: 'paragraph', content: [block] }, model);
    case 'blockQuote':
      return { type: 'blockquote', children: mapBlocks(block.blocks, model) };
    case 'list':
      return (
        list && {
          type: 'list',
          ordered: list.marker !== 'bullet',
          start: list.start,
          spread: false,
          children: list.items.map((_, index) => mapListItem(list, index, model)),
        }
      );
    case 'table':
      return table && mapTable(table, model);
    default:
      return undefined;
  }
}

const mapBlocks = (blocks: readonly DocBlock[] = [], model: LinkedModel): Block[] =>
  blocks.flatMap((block) => mapBlock(block, model) ?? []);

/** Writes all notes after the text. */
export function serializeDocumentModel(document: DocModel): string {
  const model = { ...document, targets: findTargets(document) };
  const notes = model.notes.map(({ id, blocks }): RootContent => ({
    type: 'footnoteDefinition',
    identifier: id,
    label: id,
    children: mapBlocks(blocks, model),
  }));
  const children = [...mapBlocks(model.blocks, model), ...notes];
  return toMarkdown(
    { type: 'root', children },
    {
      // An asterisk within a word is shown as text.
      emphasis: '_',
      // Otherwise, every cell would be padded to the width of its column, which makes long documents much longer.
      extensions: [gfmToMarkdown({ tablePipeAlign: false })],
    },
  );
}
