// What stands in the composer of a session that does not exist yet. It outlives that composer, not the page.
import { create } from 'zustand';
import type { FileAttachment } from '@/shared/types/attachment';
import type { PermissionMode } from '@/shared/types/session';
import { composeDraftKey } from '@/ui/foundation/session/sessionRecord';
import type { SessionStore } from '@/ui/foundation/session/sessionStore';
import { restoreDraft } from '@/ui/foundation/session/steering';

type Attachments = readonly FileAttachment[];

const NONE: Attachments = [];

/** Attachments by mode and slot; the texts lie in the session stores. */
const useComposeAttachments = create<Record<string, Attachments>>()(() => ({}));

/** What the user picked in place of the defaults. */
interface Choices {
  model?: string;
  permissionMode?: PermissionMode;
}

const useComposeChoices = create<Record<string, Choices | undefined>>()(() => ({}));

/** One slot for each mode and project. */
export function composeDraft(store: SessionStore, projectId?: string) {
  const { scope, getComposeDraft, setComposeDraft, clearComposeDraft, setDraft, addAttachment } = store.getState();
  const key = composeDraftKey(scope, projectId);
  const slot = `${scope}:${key}`;
  const setAttachments = (change: (attachments: Attachments) => Attachments) =>
    useComposeAttachments.setState((slots) => ({ [slot]: change(slots[slot] ?? NONE) }));
  const read = () => ({ text: getComposeDraft(key), attachments: useComposeAttachments.getState()[slot] ?? NONE });
  return {
    key,
    slot,
    read,
    setText: (text: string) => setComposeDraft(key, text),
    attach: (attachment: FileAttachment) =>
      setAttachments((attachments) => [...attachments.filter(({ path }) => path !== attachment.path), attachment]),
    detach: (path: string) =>
      setAttachments((attachments) => attachments.filter((attachment) => attachment.path !== path)),
    choose: (choices: Choices) => useComposeChoices.setState((slots) => ({ [slot]: { ...slots[slot], ...choices } })),
    /** The composer goes. Its choices stay for as long as the text that they were made for. */
    leave() {
      if (getComposeDraft(key) === '') useComposeChoices.setState({ [slot]: undefined });
    },
    /** Empties the slot and gives what was in it. */
    take() {
      const taken = read();
      clearComposeDraft(key);
      setAttachments(() => NONE);
      return taken;
    },
    /** Puts something back, ahead of what has come since. */
    giveBack(taken: ReturnType<typeof read>) {
      const { text, attachments } = restoreDraft(read(), taken);
      setComposeDraft(key, text);
      setAttachments(() => attachments);
    },
    /** What was typed on while the session was being made belongs to its composer. */
    moveTo(sessionId: string) {
      const { text, attachments } = this.take();
      if (text) setDraft(sessionId, text);
      for (const attachment of attachments) addAttachment(sessionId, attachment);
    },
  };
}

export const useSlotAttachments = (slot: string): Attachments => useComposeAttachments((slots) => slots[slot] ?? NONE);
export const useSlotChoices = (slot: string): Choices => useComposeChoices((slots) => slots[slot]) ?? {};
