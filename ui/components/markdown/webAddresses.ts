// Finds the end of web addresses, also in languages that put no blank behind them.
import type { Nodes } from 'hast';

/**
 * What ends an address without a blank: a quotation mark, punctuation such as "。", and letters of languages that don't
 * separate words or particles, as in "https://a.bを". Dashes can be part of an address.
 */
const END = String.raw`(?:"|(?![!-~–·])\p{P}|(?<=[a-z\d)*])\p{Lo})`;

export const ADDRESS = new RegExp(
  String.raw`\b(?:https?://|www\.)(?:(?!${END}|[<>])(?:\((?:[^\s()]|\([^\s()]*\))*\)|[^\s()]))+(?<![.,:;!?*_~'\]])`,
  'iu',
);

/** Invisible, and counts as a blank for the parser. */
const MARK = '\uFEFF';
const BEFORE_TEXT = new RegExp(String.raw`(?<!\]\(|\]: ?|<)\b(?:https?://|www\.)(?:(?!${END})\S)+(?=${END})`, 'giu');

/** Marks the end of each address in Markdown. The parser would take all text up to the next blank for a part of it. */
export const markAddresses = (source: string): string => source.replace(BEFORE_TEXT, `$&${MARK}`);

export function rehypeAddressCleanup() {
  const clean = (node: Nodes): void => {
    if (node.type === 'text') node.value = node.value.replaceAll(MARK, '');
    else if ('children' in node) node.children.forEach(clean);
  };
  return clean;
}
