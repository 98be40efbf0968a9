// What a tool call produced, as the application shows it.
import type { ToolDiff } from '@/shared/types/toolCall';
import { isRecord } from '@/shared/utils/unknownValues';

/** Some models begin a thought with this heading, but the page shows one of its own. */
export const withoutThoughtHeading = (thought: string): string => thought.replace(/^\s*Thinking:\s*/, '');

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

const diffMention = (path: string): string => `[diff] ${path}`;

/** The readable text of a tool call's ACP content, absent when it has none, and the files that it changed. */
export function extractToolCallParts(content: unknown): { text?: string; diffs: ToolDiff[] } {
  if (typeof content === 'string') return { text: content, diffs: [] };
  const parts: string[] = [];
  const diffs: ToolDiff[] = [];
  for (const item of Array.isArray(content) ? content.filter(isRecord) : []) {
    if (item.type === 'content' && isRecord(item.content) && item.content.type === 'text') {
      parts.push(textOf(item.content.text));
    } else if (item.type === 'diff') {
      const path = textOf(item.path) || 'unknown file';
      parts.push(diffMention(path));
      diffs.push({ path, oldText: textOf(item.oldText), newText: textOf(item.newText) });
    } else if (item.type === 'terminal') {
      parts.push(item.terminalId ? `[terminal ${textOf(item.terminalId)}]` : '[terminal]');
    }
  }
  const text = parts.filter(Boolean).join('\n');
  return { ...(text && { text }), diffs };
}

/** That text without the lines that stand for these diffs, for where the diffs themselves are shown. */
export function withoutDiffMentions(text: string, diffs: readonly ToolDiff[]): string {
  const mentions = new Set(diffs.map(({ path }) => diffMention(path)));
  return text
    .split('\n')
    .filter((line) => !mentions.has(line))
    .join('\n');
}
