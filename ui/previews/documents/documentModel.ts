// The parts of the converter's document model that the preview shows.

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
  /** The name by which links can refer to a heading. */
  anchor?: string;
  content?: readonly DocInline[];
  lang?: string;
  text?: string;
  /** The content of a quote. */
  blocks?: readonly DocBlock[];
  list?: DocList;
  /** Every row has a slot for each column. */
  table?: { grid: readonly (readonly DocTableSlot[])[] };
}

export interface DocList {
  /** "bullet", or the type of numbering. */
  marker: string;
  start?: number;
  items: readonly DocListItem[];
}

export interface DocListItem {
  blocks: readonly DocBlock[];
  /** The item's number or letter, if it can't be derived from the item's position in the list. */
  markerLabel?: string;
}

export interface DocTableSlot {
  /** "origin" where a cell begins. All other slots are covered by a cell that begins elsewhere. */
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
  /** The name of a place that links can refer to. */
  anchor?: string;
  text?: string;
  style?: DocStyle;
  /** The text of a link. */
  content?: readonly DocInline[];
  target?: DocLinkTarget;
  alt?: string;
  source?: { kind: string; assetId?: string | number; url?: string };
  noteId?: string;
  checked?: boolean;
}
