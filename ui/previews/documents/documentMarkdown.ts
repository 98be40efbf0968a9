// Converts a document to Markdown.
import type {
  BlockContent,
  DefinitionContent,
  ListItem,
  Paragraph,
  PhrasingContent,
  RootContent,
  TableRow,
  Text,
} from 'mdast';
import { gfmToMarkdown } from 'mdast-util-gfm';
import { toMarkdown } from 'mdast-util-to-markdown';
import type {
  DocAsset,
  DocBlock,
  DocInline,
  DocLinkTarget,
  DocListItem,
  DocModel,
  DocStyle,
  DocTableSlot,
} from './documentModel';

type Block = BlockContent | DefinitionContent;
type Depth = 1 | 2 | 3 | 4 | 5 | 6;

const literal = (value: string): Text => ({ type: 'text', value });

const clampDepth = (level = 1): Depth => Math.min(6, Math.max(1, level)) as Depth;

// ---- Text

/** Returns the URL for a link, or undefined if its scheme isn't allowed. */
function linkUrl(target: DocLinkTarget | undefined): string | undefined {
  if (!target) return undefined;
  if (target.kind === 'anchor') return `#${target.value}`;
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

function mapImage({ alt = '', source }: DocInline, model: DocModel): PhrasingContent {
  const asset = source?.kind === 'asset' ? model.assets.find(({ id }) => id === source.assetId) : undefined;
  if (asset) return { type: 'image', alt, url: assetDataUrl(asset) };
  const url = source?.kind === 'external' ? linkUrl({ kind: 'external', value: source.url ?? '' }) : undefined;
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

function mapInline(inline: DocInline, model: DocModel): PhrasingContent[] {
  const { kind, text = '', noteId } = inline;
  switch (kind) {
    case 'text':
      return text ? [styled(text, inline.style)] : [];
    case 'link': {
      const children = mapInlines(inline.content, model);
      const url = linkUrl(inline.target);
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

const mapInlines = (inlines: readonly DocInline[] = [], model: DocModel): PhrasingContent[] =>
  joinNeighbours(inlines.flatMap((inline) => mapInline(inline, model)));

// ---- Blocks

/** Drops line breaks at the end, because they would be shown as a backslash. */
function mapParagraph(content: readonly DocInline[] | undefined, model: DocModel): Paragraph {
  const children = mapInlines(content, model);
  return { type: 'paragraph', children: children.slice(0, children.findLastIndex(({ type }) => type !== 'break') + 1) };
}

function mapListItem({ blocks, markerLabel }: DocListItem, model: DocModel): ListItem {
  const children = mapBlocks(blocks, model);
  if (markerLabel) {
    const label = literal(`${markerLabel} `);
    const first = children[0];
    if (first?.type === 'paragraph') children[0] = { ...first, children: joinNeighbours([label, ...first.children]) };
    else children.unshift({ type: 'paragraph', children: [label] });
  }
  if (children.length === 0) children.push({ type: 'paragraph', children: [] });
  return { type: 'listItem', spread: false, children };
}

/** The text of a cell on one line. */
function mapCellContent(blocks: readonly DocBlock[], model: DocModel): PhrasingContent[] {
  const content: PhrasingContent[] = [];
  for (const block of blocks) {
    if (content.length > 0) content.push(literal(' '));
    content.push(...mapInlines(block.content, model));
  }
  return joinNeighbours(content);
}

const mapRow = (slots: readonly DocTableSlot[], model: DocModel): TableRow => ({
  type: 'tableRow',
  children: slots.map(({ kind, cell }) => ({
    type: 'tableCell',
    children: kind === 'origin' && cell ? mapCellContent(cell.blocks, model) : [],
  })),
});

function mapBlock(block: DocBlock, model: DocModel): Block | undefined {
  const { kind, list, table, text = '' } = block;
  switch (kind) {
    case 'heading':
      return { type: 'heading', depth: clampDepth(block.level), children: mapInlines(block.content, model) };
    case 'paragraph':
      return mapParagraph(block.content, model);
    case 'rule':
      return { type: 'thematicBreak' };
    case 'codeBlock':
      return { type: 'code', lang: block.lang, value: text };
    case 'math':
      return mapParagraph([block], model);
    case 'blockQuote':
      return { type: 'blockquote', children: mapBlocks(block.blocks, model) };
    case 'list':
      return (
        list && {
          type: 'list',
          ordered: list.marker !== 'bullet',
          start: list.start,
          spread: false,
          children: list.items.map((item) => mapListItem(item, model)),
        }
      );
    case 'table':
      return table && { type: 'table', children: table.grid.map((row) => mapRow(row, model)) };
    default:
      return undefined;
  }
}

const mapBlocks = (blocks: readonly DocBlock[] = [], model: DocModel): Block[] =>
  blocks.flatMap((block) => mapBlock(block, model) ?? []);

/** Writes all notes after the text. */
export function serializeDocumentModel(model: DocModel): string {
  const notes = model.notes.map(({ id, blocks }): RootContent => ({
    type: 'footnoteDefinition',
    identifier: id,
    label: id,
    children: mapBlocks(blocks, model),
  }));
  const children = [...mapBlocks(model.blocks, model), ...notes];
  // Without this option, every cell would be padded to the width of its column, which makes long documents much longer.
  return toMarkdown({ type: 'root', children }, { extensions: [gfmToMarkdown({ tablePipeAlign: false })] });
}
