// Loads the beginning of a long conversation, because the main process initially sends only the end.
import type { MainEventOf } from '@/bridge/events';
import type { TranscriptItem } from '@/shared/types/transcript';
import { loggableError } from '../errorMessage';
import { ipc } from '../ipc';
import { changesOf } from '../stores/storeUpdates';
import { showToast } from '../toast';
import { withEarlierMessages } from './loadedTranscript';
import { loadMessages } from './sessionEvents';
import { updateKnownSession } from './sessionRecord';
import { settleRestoredCalls } from './toolCallEvents';
import type { SessionViewState, StoreAccess } from './types';

type LoadEvent = MainEventOf<'loadMessages'>;

/**
 * Returns undefined if a newer version of the conversation has replaced these messages, or if nothing needs them any
 * more.
 */
async function readEarlier(earlierId: string, isWanted: () => boolean): Promise<TranscriptItem[] | undefined> {
  const parts: TranscriptItem[][] = [];
  while (isWanted()) {
    const part = await ipc.readEarlierMessages(earlierId);
    if (!part) return undefined;
    parts.push(part.messages);
    if (!part.hasMore) return parts.toReversed().flat();
  }
  return undefined;
}

function report(error: unknown): void {
  console.error('[session] the beginning of a conversation could not be read:', loggableError(error));
  showToast('error', 'The earlier messages could not be loaded. Reopen this conversation to try again.');
}

/** Adds the earlier messages above the end, which is already on screen. */
export function showEarlierMessages(store: StoreAccess, { earlierId = '', sessionId }: LoadEvent): void {
  const isWanted = () => store.getState().sessions[sessionId]?.earlierId === earlierId;
  /** Also called without items, so that the session stops waiting for them. */
  const finish = (items?: readonly TranscriptItem[]) => {
    if (!isWanted()) return;
    updateKnownSession(store, sessionId, (session) => settleRestoredCalls(withEarlierMessages(session, items ?? [])));
  };
  readEarlier(earlierId, isWanted).then(finish, (error: unknown) => {
    report(error);
    finish();
  });
}

/**
 * Replaces a conversation that is already on screen. The current version stays until all of the new one has been read,
 * and is kept for good if it has changed in the meantime.
 */
export function replaceWhenComplete(
  { getState, setState }: StoreAccess,
  shown: SessionViewState,
  { earlierId = '', ...event }: LoadEvent,
): void {
  const isUnchanged = () => getState().sessions[shown.sessionId]?.timeline === shown.timeline;
  readEarlier(earlierId, isUnchanged).then((items) => {
    if (!items || !isUnchanged()) return;
    const complete = { ...event, messages: [...items, ...event.messages] };
    setState((state) => changesOf(state, loadMessages(state, shown.sessionId, complete)));
  }, report);
}
