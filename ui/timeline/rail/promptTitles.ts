// The text of the rail's preview: the first words of a prompt, and the beginning of the last reply to it.
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { isSameList } from '@/ui/foundation/isSameList';
import type { SessionViewState, TimelineItem, TimelineMessage } from '@/ui/foundation/session/types';
import { groupIntoBlocks } from '../grouping';

export interface PromptEntry {
  /** The id of the prompt's message. */
  id: string;
  title: string;
}

const RAIL_TITLE_CHARS = 120;
const RAIL_DETAIL_CHARS = 240;

const graphemes = new Intl.Segmenter();

/** Returns the text as one line of at most `max` characters, where an emoji counts as one character. */
export function previewLine(text: string, max: number): string {
  const line = text.replace(/\s+/g, ' ').trim();
  if (line.length <= max) return line;
  let count = 0;
  let end = 0;
  for (const { index } of graphemes.segment(line)) {
    if (count === max) return `${line.slice(0, end).trimEnd()}…`;
    count += 1;
    if (count === max) end = index;
  }
  return line;
}

const NO_PROMPTS: readonly PromptEntry[] = [];

/** Lists a session's prompts. Returns the same array until a prompt changes, even while a reply is streaming. */
export class PromptTitles {
  #timeline: readonly TimelineItem[] | undefined;
  #messages: readonly (TimelineMessage | undefined)[] = [];
  #entries = NO_PROMPTS;

  of(session: SessionViewState | undefined): readonly PromptEntry[] {
    if (session?.timeline === this.#timeline) return this.#entries;
    this.#timeline = session?.timeline;
    const ids = (session?.timeline ?? []).flatMap(({ kind, id }) => (kind === 'user-message' ? [id] : []));
    const messages = ids.map((id) => session?.messages.get(id));
    if (isSameList(messages, this.#messages)) return this.#entries;
    this.#messages = messages;
    this.#entries = ids.map((id, index) => ({
      id,
      title:
        previewLine(imageReferenceWireText(messages[index]?.text ?? ''), RAIL_TITLE_CHARS) ||
        'Prompt with attachments only',
    }));
    return this.#entries;
  }
}

export function promptReplyDetail({ timeline, messages }: SessionViewState, promptId: string): string | undefined {
  const block = groupIntoBlocks(timeline).find(({ userItem }) => userItem?.id === promptId);
  const texts = block?.items.map(({ kind, id }) => (kind === 'assistant-message' && messages.get(id)?.text) || '');
  const last = texts?.findLast((text) => text.trim());
  return last && previewLine(last, RAIL_DETAIL_CHARS);
}
