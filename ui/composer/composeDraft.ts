// What stands in the composer of a session that does not exist yet. It outlives that composer, and the page too.
import { z } from 'zod';
import { create } from 'zustand';
import { type FileAttachment, fileAttachmentSchema } from '@/shared/types/attachment';
import type { PermissionMode, SessionEnvironment, SessionScope } from '@/shared/types/session';
import { storedComposeDrafts, storeFirstPrompts } from '@/ui/foundation/session/drafts';
import { composeDraftKey } from '@/ui/foundation/session/sessionRecord';
import type { SessionStore } from '@/ui/foundation/session/sessionStore';
import { restoreDraft } from '@/ui/foundation/session/steering';
import type { ActiveProjectView } from '@/ui/foundation/stores/sessionUiStore';
import { keepStored, readStored } from '@/ui/foundation/storedRecord';

type Attachments = readonly FileAttachment[];

const NONE: Attachments = [];

const STORAGE_KEY = 'vexel-new-session-attachments';
const slotsSchema = z.record(z.string(), z.array(fileAttachmentSchema));

/** Attachments by mode and slot; the texts lie in the session stores. */
const useComposeAttachments = create<Record<string, Attachments>>()(() => readStored(STORAGE_KEY, slotsSchema) ?? {});
useComposeAttachments.subscribe((slots) => keepStored(STORAGE_KEY, slots));

/**
 * The prompts whose sessions are being made, by slot, also while another mode is on screen. Meanwhile another project's
 * can be begun.
 */
export const useSentPrompts = create<Record<string, { text: string; attachments: Attachments } | undefined>>()(
  () => ({}),
);
useSentPrompts.subscribe((slots) => storeFirstPrompts(Object.values(slots).flatMap((prompt) => prompt ?? [])));

/** What the user picked in place of the defaults. */
export interface Choices {
  model?: string;
  permissionMode?: PermissionMode;
  /** Holds until the lists show another project than they did then. */
  project?: { id: string; pickedUnder: ActiveProjectView };
  /** Holds in its repository. */
  branch?: { repoPath: string; ref: string };
  isWorktree?: boolean;
  /** "remote" holds for as long as a remote workspace is bound in the settings. */
  environment?: SessionEnvironment['kind'];
}

/** After a restart the composer begins where a text waits: for another project nobody would see it. */
function storedChoices(scope: SessionScope): Choices | undefined {
  const id = Object.entries(storedComposeDrafts(scope)).findLast(([, text]) => text.trim() !== '')?.[0];
  return id === undefined ? undefined : { project: { id, pickedUnder: { view: 'all' } } };
}

/** By mode: they stay when another project is chosen. */
const useChoicesByMode = create<Partial<Record<SessionScope, Choices>>>()(() => ({
  code: storedChoices('code'),
  design: storedChoices('design'),
}));

/** One slot for each mode and project. */
export function composeDraft(store: SessionStore, projectId?: string) {
  const { scope, getComposeDraft, setComposeDraft, clearComposeDraft, setDraft, addAttachment } = store.getState();
  const key = composeDraftKey(scope, projectId);
  const slot = `${scope}:${key}`;
  const setAttachments = (change: (attachments: Attachments) => Attachments) =>
    useComposeAttachments.setState((slots) => ({ [slot]: change(slots[slot] ?? NONE) }));
  const read = () => ({ text: getComposeDraft(key), attachments: useComposeAttachments.getState()[slot] ?? NONE });
  /** Empties the slot and gives what was in it, with the choices that hold for it. */
  const take = () => {
    const taken = { ...read(), choices: useChoicesByMode.getState()[scope] };
    clearComposeDraft(key);
    setAttachments(() => NONE);
    return taken;
  };
  return {
    key,
    slot,
    read,
    setText: (text: string) => setComposeDraft(key, text),
    attach: (attachment: FileAttachment) =>
      setAttachments((attachments) => [...attachments.filter(({ path }) => path !== attachment.path), attachment]),
    detach: (path: string) =>
      setAttachments((attachments) => attachments.filter((attachment) => attachment.path !== path)),
    take,
    /** Puts something back, ahead of what has come since. */
    giveBack({ choices, ...taken }: ReturnType<typeof take>) {
      const { text, attachments } = restoreDraft(read(), taken);
      setComposeDraft(key, text);
      setAttachments(() => attachments);
      useChoicesByMode.setState((modes) => ({ [scope]: modes[scope] ?? choices }));
    },
    /** What was typed on while the session was being made belongs to its composer. */
    moveTo(sessionId: string) {
      const { text, attachments } = take();
      const { draft = '' } = store.getState().sessions[sessionId] ?? {};
      if (text) setDraft(sessionId, draft ? `${draft}\n${text}` : text);
      for (const attachment of attachments) addAttachment(sessionId, attachment);
    },
  };
}

export const useSlotAttachments = (slot: string): Attachments => useComposeAttachments((slots) => slots[slot] ?? NONE);

export const useChoices = (scope: SessionScope): Choices => useChoicesByMode((modes) => modes[scope]) ?? {};

export const currentChoices = (scope: SessionScope): Choices => useChoicesByMode.getState()[scope] ?? {};

export const choose = (scope: SessionScope, choices: Choices): void =>
  useChoicesByMode.setState((modes) => ({ [scope]: { ...modes[scope], ...choices } }));

/** The composer goes. The choices stay for as long as a text that they were made for. */
export function leaveChoices(store: SessionStore): void {
  const { scope, composeDrafts } = store.getState();
  if (!Object.values(composeDrafts).some(Boolean)) useChoicesByMode.setState({ [scope]: undefined });
}
