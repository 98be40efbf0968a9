// A word-processing file as its converter hands it over: as much of it as is shown.

export interface DocModel {
  blocks: readonly DocBlock[];
  notes: readonly DocNote[];
  /** Embedded files, which images refer to. */
  assets: readonly DocAsset[];
}

export interface DocNote {
  id: string;
  blocks: readonly DocBlock[];
}

export interface DocAsset {
  id: string | number;
  mediaType: string;
  data: Uint8Array;
}

export interface DocBlock {
  kind: string;
  level?: number;
  content?: readonly DocInline[];
  lang?: string;
  text?: string;
  /** What stands in a quote. */
  blocks?: readonly DocBlock[];
  list?: DocList;
  /** Every row has a slot for each column. */
  table?: { grid: readonly (readonly DocTableSlot[])[] };
}

export interface DocList {
  /** "bullet", or the kind of its numbers. */
  marker: string;
  start?: number;
  items: readonly DocListItem[];
}

export interface DocListItem {
  blocks: readonly DocBlock[];
  /** What numbers the item where its place in the list does not tell it. */
  markerLabel?: string;
}

export interface DocTableSlot {
  /** "origin" where a cell begins; any other slot is covered by one that begins elsewhere. */
  kind: string;
  cell?: { blocks: readonly DocBlock[] };
}

export interface DocStyle {
  bold?: boolean;
  italic?: boolean;
  strike?: boolean;
  code?: boolean;
}

export interface DocLinkTarget {
  /** "anchor", "relative", or an external address. */
  kind: string;
  value: string;
}

export interface DocInline {
  kind: string;
  text?: string;
  style?: DocStyle;
  /** What a link reads. */
  content?: readonly DocInline[];
  target?: DocLinkTarget;
  alt?: string;
  source?: { kind: string; assetId?: string | number; url?: string };
  noteId?: string;
  checked?: boolean;
}
