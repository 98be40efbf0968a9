// Keeps short codes that are attached to a word (12:30:45, note:+1:, hal::battery::level) from turning into emoji. An
// invisible character after the first colon hides them from the emoji stage, and is removed afterwards.
import type { Nodes as HtmlNode } from 'hast';
import type { Nodes as MarkdownNode } from 'mdast';

const MARK = '\u200B';

export function remarkEmojiShortcodeGuard() {
  const guard = (node: MarkdownNode): void => {
    if (node.type === 'text')
      node.value = node.value
        .replace(/(?<=\w):(?=(?:[+-]1|[\w-]+):)/g, `:${MARK}`)
        .replace(/(?<![\w:])\w+(?:::\w+)+/g, (name) => name.replaceAll('::', `::${MARK}`));
    else if ('children' in node) node.children.forEach(guard);
  };
  return guard;
}

export function rehypeEmojiShortcodeGuardCleanup() {
  const clean = (node: HtmlNode): void => {
    if (node.type === 'text') node.value = node.value.replaceAll(`:${MARK}`, ':');
    else if ('children' in node && !(node.type === 'element' && node.tagName === 'code')) node.children.forEach(clean);
  };
  return clean;
}
