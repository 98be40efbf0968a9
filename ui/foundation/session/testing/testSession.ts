// Test helpers: one session in its own store, and a test double for the bridge.
import type { MainEvent, MainEventOf } from '@/bridge/events';
import type { VexelApi } from '@/bridge/operations';
import type { LoadMessagesContext } from '@/shared/types/session';
import type { TranscriptItem } from '@/shared/types/transcript';
import { unsentOperations } from '@/test/support/unsentPrompts';
import { newSessionDraftId } from '../drafts';
import { updateSession } from '../sessionRecord';
import { createSessionStore, type ModeSessionStore } from '../sessionStore';
import type { SessionViewState } from '../types';

type EventOf<E> = E extends { sessionId: unknown } ? Omit<E, 'sessionId'> & { sessionId?: string } : E;

let sessions = 0;

/** Some state is shared by the whole page and survives between tests, so each test uses a new id. */
export function testSession(id = `session-${++sessions}`) {
  const store = createSessionStore('chat');
  const actions = store.getState();
  const session = (): SessionViewState => store.getState().sessions[id]!;
  return {
    id,
    store,
    actions,
    session,
    /** Applies events to this session, unless they name another one. */
    emit: (...events: EventOf<MainEvent>[]) =>
      events.forEach((event) => actions.applyEvent({ sessionId: id, ...event } as MainEvent)),
    /** The timeline as short strings: the text of each message, and the kind and id of every other row. */
    rows: () => session().timeline.map((row) => session().messages.get(row.id)?.text ?? `${row.kind} ${row.id}`),
  };
}

/** The draft for a new session, as its composer stores it. */
export function newSessionDraft(store: ModeSessionStore, projectId?: string) {
  const id = newSessionDraftId(store.getState().scope, projectId);
  updateSession(store, id);
  return {
    id,
    read: () => store.getState().sessions[id]!.draft,
    write: (text: string) => store.getState().setDraft(id, text),
  };
}

export const loaded = (
  messages: TranscriptItem[],
  context: Partial<LoadMessagesContext> = {},
): Omit<MainEventOf<'loadMessages'>, 'sessionId'> => ({
  type: 'loadMessages',
  messages,
  context: { permissionMode: 'default', modelHistory: [], ...context },
});

type Answers = Record<string, (...args: never[]) => unknown>;

/**
 * Operations without an entry in `answers` succeed and return nothing. Returns the calls, as names with arguments, but
 * without those that keep unsent text.
 */
export function stubBridge(answers: Answers = {}): [name: string, ...args: unknown[]][] {
  const calls: [string, ...unknown[]][] = [];
  const operation =
    (name: string) =>
    async (...args: unknown[]) => {
      calls.push([name, ...args]);
      try {
        return { ok: true, data: await (answers[name] as ((...args: unknown[]) => unknown) | undefined)?.(...args) };
      } catch (error) {
        return { ok: false, error: { code: 'UNKNOWN', message: String(error) } };
      }
    };
  const onMessage = () => () => {};
  const own: Record<PropertyKey, unknown> = { onMessage, ...unsentOperations };
  globalThis.vexel = new Proxy(own, { get: (_target, name) => own[name] ?? operation(String(name)) }) as VexelApi;
  return calls;
}
