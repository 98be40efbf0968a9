// Extracts the displayable content of tool calls and thoughts.
import type { ToolDiff } from '@/shared/types/toolCall';
import { isRecord } from '@/shared/utils/unknownValues';

/** Removes a heading that some models add to their thoughts, because the page shows its own. */
export const withoutThoughtHeading = (thought: string): string => thought.replace(/^\s*Thinking:\s*/, '');

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

const diffMention = (path: string): string => `[diff] ${path}`;

/** Returns the readable text of a tool call's ACP content, if it has any, and the files that the call changed. */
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

/** Removes the lines that mention these diffs, for places that show the diffs themselves. */
export function withoutDiffMentions(text: string, diffs: readonly ToolDiff[]): string {
  const mentions = new Set(diffs.map(({ path }) => diffMention(path)));
  return text
    .split('\n')
    .filter((line) => !mentions.has(line))
    .join('\n');
}
