// Finds the end of web addresses, also in languages that put no blank behind them.
import type { Nodes } from 'mdast';

const START = String.raw`\b(?:https?://|www\.)`;

/**
 * What ends an address without a blank: a quotation mark, punctuation such as "。", and letters of languages that don't
 * separate words or particles, as in "https://a.bを" and "https://a.b/を". Elsewhere in an address, such letters can be
 * part of it, as in "/wiki/中国", and so can dashes.
 */
const END = String.raw`(?:"|(?![!-~–·])\p{P}|(?<=[a-z\d)*'.,;:!]|//[^/]+/)\p{Lo})`;

export const ADDRESS = new RegExp(
  String.raw`${START}(?:(?!${END}|[<>])(?:\((?:[^\s()]|\([^\s()]*\))*\)|[^\s()]))+(?<![.,:;!?*_~'\]])`,
  'iu',
);

/** An invisible blank for the parser. It is doubled, because a text may contain a single one. */
const MARK = '\uFEFF\uFEFF';
/**
 * Also matches an address that needs no mark, before a blank or at the end of the text. Otherwise, a long row of addresses
 * would be searched again from each of them.
 */
const UP_TO_END = new RegExp(String.raw`${START}(?:(?!${END})\S)+(?=(\S?))`, 'giu');

/** Marks the end of each address in Markdown. The parser would take all text up to the next blank for a part of it. */
export const markAddresses = (source: string): string =>
  source.replace(UP_TO_END, (address, next: string) => (next ? address + MARK : address));

/** Removes the marks, which are also in code and in the addresses of links. */
export function remarkAddressCleanup() {
  const clean = (node: Nodes): void => {
    for (const [name, value] of Object.entries(node))
      if (typeof value === 'string') Object.assign(node, { [name]: value.replaceAll(MARK, '') });
    if ('children' in node) node.children.forEach(clean);
  };
  return clean;
}
