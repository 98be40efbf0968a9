// Reads the worksheets of an .xlsx workbook: a zip archive of XML parts that name each other.
import { Parser } from 'saxen';
import { unpack } from '../unpack';

/** Times of day and durations are stored as text, because they don't belong to a date. */
export type CellValue = string | number | boolean | Date;

export interface Worksheet {
  name: string;
  /** Empty rows and cells are missing. */
  rows: (CellValue | undefined)[][];
}

/** The attributes as they are written in the file. `decode` resolves their entities. */
type Attributes = Record<string, string>;

/** The last one is the format itself, such as `00000` for postcodes and account numbers. */
type NumberKind = 'number' | 'day' | 'time' | 'duration' | `00${string}`;

/** The largest sheet that the format allows. */
const MAX_ROWS = 1_048_576;
const MAX_COLUMNS = 16_384;

const DAY_SECONDS = 24 * 60 * 60;
/** The day number of 1 January 1970. */
const UNIX_EPOCH = 25_569;
/** The day number of 1 January 1904, from which some workbooks count. */
const EPOCH_1904 = 1462;
/** Day 60 is 29 February 1900, which never existed. The numbers of all days before it are one too low. */
const MISSING_LEAP_DAY = 60;

const decoder = new TextDecoder();

/**
 * The prefixes that the parser gives to these namespaces, whatever the file calls them. Elements of extensions have other
 * namespaces, but often the same names.
 */
const PREFIXES = {
  'http://schemas.openxmlformats.org/spreadsheetml/2006/main': 'x',
  'http://schemas.openxmlformats.org/package/2006/relationships': 'x',
  'http://schemas.openxmlformats.org/officeDocument/2006/relationships': 'r',
  // The same in files that follow the strict variant of the standard.
  'http://purl.oclc.org/ooxml/spreadsheetml/main': 'x',
  'http://purl.oclc.org/ooxml/officeDocument/relationships': 'r',
};

interface XmlHandlers {
  open?: (tag: string, attributes: Attributes, decode: (text: string) => string) => void;
  /** Receives the text since the last tag. */
  close?: (tag: string, text: string) => void;
}

/** Elements of extensions keep their prefix, so that nothing mistakes them for others. */
const ownName = (name: string) => (name.startsWith('x:') ? name.slice(2) : name);

function readXml(part: Uint8Array | undefined, { open, close }: XmlHandlers): void {
  if (!part) return;
  let text = '';
  new Parser()
    .ns(PREFIXES)
    .on('openTag', (name, attributes, decode) => {
      text = '';
      open?.(ownName(name), attributes(), decode);
    })
    .on('text', (raw, decode) => {
      text += decode(raw);
    })
    .on('cdata', (raw) => {
      text += raw;
    })
    .on('closeTag', (name) => {
      close?.(ownName(name), text);
      text = '';
    })
    .parse(decoder.decode(part));
}

/** Characters that XML doesn't allow are written as `_x000D_`. */
const unescapeText = (text: string) =>
  text.replace(/_x([\dA-F]{4})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));

/** Returns the parts that a part refers to, by id: the path of each one, and the last segment of its type. */
function readRelationships(parts: Record<string, Uint8Array>, path: string) {
  const related = new Map<string, { type: string; path: string }>();
  readXml(parts[path.replace(/[^/]*$/, '_rels/$&.rels')], {
    open(tag, { Id = '', Type = '', Target = '' }, decode) {
      if (tag !== 'Relationship') return;
      const target = new URL(decode(Target), `file:///${path}`).pathname.slice(1);
      related.set(Id, { type: Type.replace(/^.*\//, ''), path: decodeURIComponent(target) });
    },
  });
  return related;
}

function readSharedStrings(part: Uint8Array | undefined): string[] {
  const strings: string[] = [];
  let isPhonetic = false;
  readXml(part, {
    open(tag) {
      if (tag === 'si') strings.push('');
      if (tag === 'rPh') isPhonetic = true;
    },
    close(tag, text) {
      if (tag === 't' && !isPhonetic) strings[strings.length - 1] += unescapeText(text);
      if (tag === 'rPh') isPhonetic = false;
    },
  });
  return strings;
}

function kindOfFormat(code: string): NumberKind {
  const tokens = code.replace(/"[^"]*"|[\\_*]./g, '');
  if (/\[(h+|m+|s+)\]/i.test(tokens)) return 'duration';
  const letters = tokens.replace(/\[[^\]]*\]/g, '');
  if (/[yd]/i.test(letters)) return 'day';
  if (/[hs]/i.test(letters)) return 'time';
  if (/^00+$/.test(letters)) return letters as `00${string}`;
  return /m/i.test(letters) ? 'day' : 'number';
}

/** Formats with these numbers are built in, so the workbook doesn't define them. */
function kindOfBuiltInFormat(id: number): NumberKind {
  if (id === 46) return 'duration';
  if ((id >= 18 && id <= 21) || id === 45 || id === 47) return 'time';
  // The later ones are for the dates in East Asian and Thai workbooks.
  return (id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 50 && id <= 58) || (id >= 71 && id <= 81)
    ? 'day'
    : 'number';
}

/** Returns what the number in a cell means, by the index of the cell's style. */
function readStyles(part: Uint8Array | undefined): NumberKind[] {
  const formats = new Map<string, NumberKind>();
  const styles: NumberKind[] = [];
  let isInCellStyles = false;
  readXml(part, {
    open(tag, { numFmtId = '', formatCode = '' }, decode) {
      if (tag === 'numFmt') formats.set(numFmtId, kindOfFormat(decode(formatCode)));
      if (tag === 'cellXfs') isInCellStyles = true;
      if (tag === 'xf' && isInCellStyles) styles.push(formats.get(numFmtId) ?? kindOfBuiltInFormat(Number(numFmtId)));
    },
    close(tag) {
      if (tag === 'cellXfs') isInCellStyles = false;
    },
  });
  return styles;
}

function clockText(seconds: number): string {
  const total = Math.abs(seconds);
  const parts = [Math.floor(total / 3600), Math.floor(total / 60) % 60, total % 60];
  return (seconds < 0 ? '-' : '') + parts.map((part) => String(part).padStart(2, '0')).join(':');
}

/** Times are stored as a fraction of a day, so rounding may put them slightly before the intended second. */
const toSeconds = (days: number) => Math.round(days * DAY_SECONDS);

/** Any cell can be formatted as a date, even if its number is far too large for one. */
function toDate(value: string | number): Date | undefined {
  const date = new Date(value);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

function fromDayNumber(days: number, kind: NumberKind, isFrom1904: boolean): CellValue {
  // Like spreadsheets, leave out what the sixteenth digit and later ones add: 0.1 + 0.2 is stored as 0.30000000000000004.
  if (kind === 'number') return Number.isInteger(days) ? days : Number(days.toPrecision(15));
  if (kind.startsWith('00')) return String(days).replace(/\d+/, (digits) => digits.padStart(kind.length, '0'));
  if (kind === 'duration') return clockText(toSeconds(days));
  // Only workbooks that count from 1904 have a date with the number 0.
  if (kind === 'time' || (Math.floor(days) === 0 && !isFrom1904)) return clockText(toSeconds(days) % DAY_SECONDS);
  const shift = isFrom1904 ? EPOCH_1904 : Number(days < MISSING_LEAP_DAY);
  return toDate(toSeconds(days + shift - UNIX_EPOCH) * 1000) ?? days;
}

interface WorkbookContext {
  strings: string[];
  styles: NumberKind[];
  isFrom1904: boolean;
}

/** `type` and `style` are attributes of the cell, and `text` is its content. */
function toCellValue(text: string, { t: type = 'n', s: style = '0' }: Attributes, context: WorkbookContext) {
  if (type === 's') return context.strings[Number(text)] ?? '';
  if (type === 'b') return text === '1';
  if (type === 'd') return (/^\d{4}-\d\d-\d\d/.test(text) && toDate(text.slice(0, 10))) || text;
  const number = Number(text);
  if (type !== 'n' || Number.isNaN(number)) return unescapeText(text);
  return fromDayNumber(number, context.styles[Number(style)] ?? 'number', context.isFrom1904);
}

/** "AB12" is row 12, column 28. */
function readAddress(address: string) {
  const [, letters = '', digits = ''] = /^([A-Z]+)(\d+)$/.exec(address) ?? [];
  return { row: Number(digits), column: [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) };
}

function readRows(part: Uint8Array | undefined, context: WorkbookContext): Worksheet['rows'] {
  const rows: Worksheet['rows'] = [];
  let row = 0;
  let column = 0;
  let cell: Attributes = {};
  let content = '';
  let isPhonetic = false;
  readXml(part, {
    open(tag, attributes) {
      if (tag === 'row') {
        row = Number(attributes.r ?? row + 1);
        column = 0;
      } else if (tag === 'c') {
        // A cell without an address is next to the previous one.
        column += 1;
        if (attributes.r) ({ row, column } = readAddress(attributes.r));
        cell = attributes;
        content = '';
      } else if (tag === 'rPh') isPhonetic = true;
    },
    close(tag, text) {
      if (tag === 'v' || (tag === 't' && !isPhonetic)) content += text;
      else if (tag === 'rPh') isPhonetic = false;
      else if (tag === 'c' && content && row > 0 && row <= MAX_ROWS && column > 0 && column <= MAX_COLUMNS) {
        (rows[row - 1] ??= [])[column - 1] = toCellValue(content, cell, context);
      }
    },
  });
  return rows;
}

/** Leaves out chart sheets, because they have no cells. Throws if the bytes aren't a workbook. */
export async function readWorkbook(bytes: Uint8Array): Promise<Worksheet[]> {
  const parts = await unpack(bytes, /\.(xml|rels)$/);
  const findPart = (related: ReturnType<typeof readRelationships>, wanted: string) =>
    [...related.values()].find(({ type }) => type === wanted)?.path ?? '';
  const workbookPath = findPart(readRelationships(parts, ''), 'officeDocument');
  const related = readRelationships(parts, workbookPath);
  const context: WorkbookContext = {
    strings: readSharedStrings(parts[findPart(related, 'sharedStrings')]),
    styles: readStyles(parts[findPart(related, 'styles')]),
    isFrom1904: false,
  };
  const sheets: { name: string; path: string }[] = [];
  readXml(parts[workbookPath], {
    open(tag, attributes, decode) {
      if (tag === 'workbookPr') context.isFrom1904 = /^(1|true)$/.test(attributes.date1904 ?? '');
      if (tag !== 'sheet') return;
      const target = related.get(attributes['r:id'] ?? '');
      if (target?.type === 'worksheet')
        sheets.push({ name: unescapeText(decode(attributes.name ?? '')), path: target.path });
    },
  });
  if (sheets.length === 0) throw new Error('The file has no worksheets.');
  return sheets.map(({ name, path }) => ({ name, rows: readRows(parts[path], context) }));
}
