// Earlier versions kept drafts in the page's own storage. They are taken over once.
import { z } from 'zod';
import { APP_MODES } from '@/shared/types/session';
import { newSessionDraftId, type UnsentPrompt, unsentPromptSchema } from '@/shared/types/unsentPrompt';
import { ipc } from '../ipc';
import { readStored } from '../storedRecord';

const { attachments: attachmentsSchema, choices: choicesSchema } = unsentPromptSchema.shape;
const FIRST_KEYS = /^vexel-new-session-(drafts:|attachments$)/;

export function takeStoredDrafts(): UnsentPrompt[] {
  const keys = Object.keys(localStorage).filter((key) => key.startsWith('vexel-draft') || FIRST_KEYS.test(key));
  if (keys.length === 0) return [];
  const texts = new Map<string, string>();
  // The first versions had one record per mode, keyed by project.
  for (const scope of APP_MODES)
    for (const [projectId, text] of Object.entries(
      readStored(`vexel-new-session-drafts:${scope}`, z.record(z.string(), z.string())) ?? {},
    ))
      texts.set(newSessionDraftId(scope, projectId), text);
  const files = readStored('vexel-new-session-attachments', z.record(z.string(), attachmentsSchema)) ?? {};
  for (const key of keys.filter((name) => name.startsWith('vexel-draft'))) {
    const id = key.slice(key.indexOf(':') + 1);
    texts.set(id, localStorage.getItem(`vexel-draft:${id}`) ?? '');
  }
  const prompts = [...texts].map(([id, text]) => ({
    id: crypto.randomUUID(),
    composer: id.replace(/^sent-/, ''),
    text,
    attachments: readStored(`vexel-draft-attachments:${id}`, attachmentsSchema) ?? files[id.slice('new:'.length)] ?? [],
    choices: readStored(`vexel-draft-choices:${id}`, choicesSchema),
  }));
  for (const key of keys) localStorage.removeItem(key);
  const unsent = prompts.filter(({ text, attachments }) => text !== '' || attachments.length > 0);
  for (const prompt of unsent) ipc.keepUnsent(prompt);
  return unsent;
}
