// Copies text from slides with its paragraphs and tables. The renderer draws a slide as a picture and lays invisible
// pieces of text over it, each at its own position. The browser would copy them as one line of invisible text.

/** Splits the items wherever the key changes. */
function splitBy<T>(items: readonly T[], keyOf: (item: T) => unknown): T[][] {
  const groups: T[][] = [];
  items.forEach((item, index) => {
    if (index && keyOf(item) === keyOf(items[index - 1]!)) groups.at(-1)!.push(item);
    else groups.push([item]);
  });
  return groups;
}

/** Joins the pieces of a text box. Their positions show its lines, and the deck's text shows which lines were wrapped. */
function joinPieces(box: readonly HTMLElement[], deckText: string): string {
  const lineOf = (piece: HTMLElement) => piece.style.top;
  const isInDeck = (...parts: string[]) => deckText.includes(parts.join(''));
  const pieces = splitBy(box, lineOf).flatMap((line) => {
    // The pieces of a right-to-left line are in the order in which they are seen, from left to right.
    const words = line.map((piece) => piece.textContent);
    return !isInDeck(...words) && isInDeck(...words.toReversed()) ? line.toReversed() : line;
  });
  return pieces.reduce((text, piece, index) => {
    const last = pieces[index - 1];
    if (!last) return piece.textContent;
    const lineBreak = lineOf(last) === lineOf(piece) ? '' : '\n';
    const known = [lineBreak, '', ' ', '\t'].find((gap) => isInDeck(last.textContent, gap, piece.textContent));
    return text + (known ?? lineBreak) + piece.textContent;
  }, '');
}

/** Returns the rows of a table. A text box is a table with a single cell. */
function rowsOf(element: readonly HTMLElement[], deckText: string): string[][] {
  const placeOf = ([piece]: HTMLElement[], side: 'left' | 'top') =>
    parseFloat(piece!.parentElement?.style[side] ?? '0');
  const boxes = splitBy(element, (piece) => piece.parentElement);
  const columns = [...new Set(boxes.map((box) => placeOf(box, 'left')))].sort((a, b) => a - b);
  return splitBy(boxes, (box) => placeOf(box, 'top')).map((row) =>
    // An empty cell has no pieces.
    columns.map((left) => joinPieces(row.find((box) => placeOf(box, 'left') === left) ?? [], deckText)),
  );
}

const isTable = (rows: readonly string[][]): boolean => rows.flat().length > 1;

function create(tag: string, children: readonly (string | Node)[]): HTMLElement {
  const element = document.createElement(tag);
  element.append(...children);
  return element;
}

function toHtml(rows: readonly string[][]): string {
  const linesOf = (text: string) => text.split('\n').map((line) => create('div', [line]));
  const toCell = (text: string) => create('td', linesOf(text));
  const toRow = (cells: string[]) => create('tr', cells.map(toCell));
  const blocks = isTable(rows) ? [create('table', rows.map(toRow))] : rows.flat().flatMap(linesOf);
  return blocks.map((block) => block.outerHTML).join('');
}

function copy(event: ClipboardEvent, deckText: string): void {
  const selection = getSelection();
  if (!event.clipboardData || !selection || selection.isCollapsed) return;
  const selected = selection.getRangeAt(0).cloneContents();
  const pieces = [...selected.querySelectorAll<HTMLElement>('[data-ooxml-selection-run]')];
  const slideOf = (piece: HTMLElement) => piece.closest<HTMLElement>('[data-slide-index]')?.dataset.slideIndex;
  const elements = splitBy(
    pieces.filter((piece) => piece.textContent),
    (piece) => `${slideOf(piece)}/${piece.dataset.elementIndex}`,
  ).map((element) => rowsOf(element, deckText));

  // A selection within one piece contains only its text.
  const text = elements.flatMap((rows) => rows.map((cells) => cells.join('\t'))).join('\n') || String(selection);
  if (!text) return;
  event.clipboardData.setData('text/plain', text);
  // Word processors need HTML to create a table. Without one, plain text takes on the style of the text around it.
  if (elements.some(isTable)) event.clipboardData.setData('text/html', elements.map(toHtml).join(''));
  event.preventDefault();
}

/** Reduces a deck's Markdown to its text. Each paragraph is a single line in both. */
const textIn = (markdown: string): string =>
  markdown
    .replaceAll('<br>', '\n')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/^ *(?:[-#]+|\d+\.) |\\(.)|\*/gm, '$1');

/** Until the deck's Markdown has been read, or if that fails, each line on a slide is copied as a paragraph. */
export function handleCopying(stage: HTMLElement, readMarkdown: () => Promise<string>, signal: AbortSignal): void {
  let deckText = '';
  const readDeck = async () => {
    deckText = textIn(await readMarkdown());
  };
  // If the renderer read it right after opening the deck, the first slide would appear later.
  stage.addEventListener('pointerdown', () => void readDeck().catch(() => {}), { once: true, signal });
  stage.addEventListener('copy', (event) => copy(event, deckText), { signal });
}
