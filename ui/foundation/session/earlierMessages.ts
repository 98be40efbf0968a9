// Completes a long conversation, of which the main process has sent only the end.
import type { MainEventOf } from '@/bridge/events';
import type { TranscriptItem } from '@/shared/types/transcript';
import { withoutWords } from '../errorMessage';
import { ipc } from '../ipc';
import { showToast } from '../toast';
import { withEarlierMessages } from './loadedTranscript';
import type { StoreAccess } from './messageQueue';
import { updateKnownSession } from './sessionRecord';
import { settleRestoredCalls } from './toolCallEvents';
import type { SessionViewState } from './types';

type LoadEvent = MainEventOf<'loadMessages'>;

/** Undefined when a newer version of the conversation has replaced them, or nobody waits for them any longer. */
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
  console.error('[session] the beginning of a conversation could not be read:', withoutWords(error));
  showToast('error', 'The beginning of this conversation could not be loaded. Open it again to see all of it.');
}

/** Puts them above the end, which shows already. `onComplete` gets the event as it would have been with all messages. */
export function showEarlierMessages(
  { getState, setState }: StoreAccess,
  { earlierId = '', ...event }: LoadEvent,
  onComplete: (event: LoadEvent) => void,
): void {
  const { sessionId } = event;
  const isWanted = () => getState().sessions[sessionId]?.earlierId === earlierId;
  /** Without items too, nothing is left to wait for. */
  const finish = (items?: readonly TranscriptItem[]) => {
    if (!isWanted()) return;
    setState((state) =>
      updateKnownSession(state, sessionId, (session) => settleRestoredCalls(withEarlierMessages(session, items ?? []))),
    );
    if (items) onComplete({ ...event, messages: [...items, ...event.messages] });
  };
  readEarlier(earlierId, isWanted).then(finish, (error: unknown) => {
    report(error);
    finish();
  });
}

/**
 * For a conversation that already shows. It stays as it is until all of the new version is there, and for good if it has
 * gone on by then.
 */
export function replaceWhenComplete(
  { getState }: StoreAccess,
  shown: SessionViewState,
  { earlierId = '', ...event }: LoadEvent,
): void {
  const isUnchanged = () => getState().sessions[shown.sessionId]?.timeline === shown.timeline;
  readEarlier(earlierId, isUnchanged).then((items) => {
    if (items && isUnchanged()) getState().applyEvent({ ...event, messages: [...items, ...event.messages] });
  }, report);
}
