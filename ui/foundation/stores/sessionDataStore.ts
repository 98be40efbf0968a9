// Every session, as the main process last described it. It sends the whole list after each change, so a list is never
// assembled here: sidebars, tabs and look-ups all select from this one.
import { create } from 'zustand';
import { shallow } from 'zustand/shallow';
import type { MainEvent } from '@/bridge/events';
import type { ClearArchiveOptions, CreateSessionInput, SessionPatch } from '@/bridge/operations';
import type { SessionScope, SessionMeta } from '@/shared/types/session';
import { errorMessage, withoutWords } from '../errorMessage';
import { ipc } from '../ipc';
import { forgetGoneSessions } from './goneSessions';
import { changesOf, keepEqual } from './storeUpdates';

type SessionList = readonly SessionMeta[];

interface SessionDataState {
  /** Of all projects and modes, in the order of the main process. Until `isListed`, only those that it has named. */
  sessions: SessionList;
  isListed: boolean;
  /** Why the list could not be read. */
  listError?: string;

  /** Does nothing once there is a list, which then stays up to date by itself. */
  loadSessions(): Promise<void>;
  createAndOpenSession(input: CreateSessionInput): Promise<SessionMeta>;
  updateSession(projectId: string, sessionId: string, patch: SessionPatch): Promise<SessionMeta>;
  /** Of one project or of all. Gives the number of sessions that were deleted. */
  clearArchivedSessions(projectId?: string, mode?: SessionScope, opts?: ClearArchiveOptions): Promise<number>;
  applyEvent(event: MainEvent): void;
}

/** Members are plain values, or records of them. */
function isSameEntry(known: SessionMeta, fresh: SessionMeta): boolean {
  const keys = Object.keys(fresh) as (keyof SessionMeta)[];
  const isSame = (key: keyof SessionMeta) => known[key] === fresh[key] || shallow(known[key], fresh[key]);
  return keys.length === Object.keys(known).length && keys.every(isSame);
}

/** Entries that have not changed stay the same objects, and so does the whole list: they are not rendered again. */
function keepingEntries(known: SessionList, fresh: SessionList): SessionList {
  const byId = new Map(known.map((session) => [session.id, session]));
  const next = fresh.map((session) => {
    const before = byId.get(session.id);
    return before && isSameEntry(before, session) ? before : session;
  });
  return keepEqual(known, next);
}

/** A new one comes first, as the latest activity does in the main process. */
function withEntry(sessions: SessionList, entry: SessionMeta): SessionList {
  const index = sessions.findIndex(({ id }) => id === entry.id);
  if (index < 0) return [entry, ...sessions];
  return isSameEntry(sessions[index]!, entry) ? sessions : sessions.with(index, entry);
}

export const useSessionDataStore = create<SessionDataState>()((set, get) => {
  const show = (fresh: SessionList, more: Partial<SessionDataState> = {}) => {
    forgetGoneSessions(get().sessions, fresh);
    set((state) => changesOf(state, { sessions: keepingEntries(state.sessions, fresh), ...more }));
  };
  const showEntries = (entries: SessionList) =>
    set((state) => changesOf(state, { sessions: entries.reduce(withEntry, state.sessions) }));

  return {
    sessions: [],
    isListed: false,

    async loadSessions() {
      if (get().isListed && !get().listError) return;
      try {
        const groups = await ipc.listAllSessionsMetas();
        show(
          groups.flatMap(({ sessions }) => sessions),
          { isListed: true, listError: undefined },
        );
      } catch (error) {
        console.error('[sessionDataStore] loadSessions failed:', withoutWords(error));
        set({ listError: errorMessage(error) });
      }
    },

    async createAndOpenSession(input) {
      const created = await ipc.createAndOpenSession(input);
      showEntries([created]);
      return created;
    },

    async updateSession(projectId, sessionId, patch) {
      const updated = await ipc.updateSession(projectId, sessionId, patch);
      if (!updated) throw new Error('This session could not be changed. Its file is missing or cannot be read.');
      showEntries([updated]);
      return updated;
    },

    async clearArchivedSessions(projectId, mode, opts = {}) {
      const archived = get().sessions.filter(
        (session) =>
          session.archived && (!mode || session.scope === mode) && (!projectId || session.projectId === projectId),
      );
      const { deleteWorktrees, deleteWorktreesById = {} } = opts;
      const clearProject = async (id: string) => {
        // The archive of a project is emptied at once; sessions without one are deleted one by one.
        if (id) return (await ipc.clearArchivedSessions(id, mode, opts)).deletedCount;
        const loose = archived.filter((session) => !session.projectId);
        for (const session of loose) {
          const deleteWorktree = deleteWorktreesById[session.id] ?? deleteWorktrees;
          await ipc.deleteSession('', session.id, { deleteWorktree });
        }
        return loose.length;
      };
      const counts = await Promise.all([...new Set(archived.map((session) => session.projectId))].map(clearProject));
      return counts.reduce((sum, count) => sum + count, 0);
    },

    applyEvent(event) {
      if (event.type === 'sessionMetasChanged') show(event.sessions, { isListed: true });
      else if (event.type === 'tabState') showEntries(event.tabs);
      // What could not be read before may be there now.
      else if (event.type === 'sessionsChanged' && get().listError) void get().loadSessions();
    },
  };
});

type AnyId = string | null | undefined;

const findEntry = ({ sessions }: SessionDataState, id: AnyId): SessionMeta | undefined =>
  id ? sessions.find((session) => session.id === id || session.acpSessionId === id) : undefined;

/** By the session's own id or the harness's. */
export const findSessionByAnyId = (id: AnyId): SessionMeta | undefined => findEntry(useSessionDataStore.getState(), id);

/** The same for a component, which follows its changes. */
export const useSessionEntry = (id: AnyId): SessionMeta | undefined =>
  useSessionDataStore((state) => findEntry(state, id));
