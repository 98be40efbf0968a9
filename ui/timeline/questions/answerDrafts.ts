// What the user has typed or chosen for a question. It outlives the card, which goes when another session is shown and
// as soon as the answer is on its way, and may come back.
import { useState } from 'react';

interface AnswerDraft {
  text: string;
  /** Places in the list of options, whose texts may repeat. */
  chosen: readonly number[];
}

/** By the question's id. */
const drafts = new Map<string, AnswerDraft>();

export function useAnswerDraft(id: string): [AnswerDraft, (change: Partial<AnswerDraft>) => void] {
  const [draft, setDraft] = useState(() => drafts.get(id) ?? { text: '', chosen: [] });
  const update = (change: Partial<AnswerDraft>) => {
    const next = { ...draft, ...change };
    drafts.set(id, next);
    setDraft(next);
  };
  return [draft, update];
}

export function takeAnswerDraft(id: string): AnswerDraft | undefined {
  const draft = drafts.get(id);
  drafts.delete(id);
  return draft;
}

export const keepAnswerDraft = (id: string, draft: AnswerDraft): void => void drafts.set(id, draft);
