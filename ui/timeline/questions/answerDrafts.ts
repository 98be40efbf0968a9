// What the user has typed or chosen for a question. The card is removed when another session is shown or the answer is
// sent, but it may be shown again, so its draft is kept here. Drafts survive a reload. They are lost when the window
// closes, but so are the questions.
import { useState } from 'react';
import { z } from 'zod';
import { keepStored, readStored } from '@/ui/foundation/storedRecord';

const STORAGE_KEY = 'vexel-answer-drafts';

const answerDraftSchema = z.object({
  text: z.string(),
  /** Indices into the list of options, because several options may have the same text. */
  chosen: z.array(z.number()).readonly(),
});
type AnswerDraft = z.infer<typeof answerDraftSchema>;

/** By the question's id. */
const drafts = new Map(
  Object.entries(readStored(STORAGE_KEY, z.record(z.string(), answerDraftSchema), sessionStorage) ?? {}),
);

const keep = (): void => keepStored(STORAGE_KEY, Object.fromEntries(drafts), sessionStorage);

export function useAnswerDraft(id: string): [AnswerDraft, (change: Partial<AnswerDraft>) => void] {
  const [draft, setDraft] = useState(() => drafts.get(id) ?? { text: '', chosen: [] });
  const update = (change: Partial<AnswerDraft>) => {
    const next = { ...draft, ...change };
    keepAnswerDraft(id, next);
    setDraft(next);
  };
  return [draft, update];
}

export function takeAnswerDraft(id: string): AnswerDraft | undefined {
  const draft = drafts.get(id);
  if (drafts.delete(id)) keep();
  return draft;
}

export function keepAnswerDraft(id: string, draft: AnswerDraft): void {
  drafts.set(id, draft);
  keep();
}
