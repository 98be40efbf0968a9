// All sessions, as the main process last described them. It sends the whole list after each change. Before that list
// arrives, the page only adds or updates single entries from replies and tab events. Sidebars, tabs and lookups all
// select from this list.
import { create } from 'zustand';
import { shallow } from 'zustand/shallow';
import type { MainEventOf } from '@/bridge/events';
import type { ClearArchiveOptions, CreateSessionInput, SessionPatch } from '@/bridge/operations';
import type { SessionScope, SessionMeta } from '@/shared/types/session';
import { errorMessage, loggableError } from '../errorMessage';
import { ipc } from '../ipc';
import { forgetGoneSessions } from './goneSessions';
import { changesOf, keepEqual } from './storeUpdates';

type SessionList = readonly SessionMeta[];

interface SessionDataState {
  /**
   * The sessions of all projects and modes, in the main process's order. Until `isListed` is set, only those that
   * events have mentioned.
   */
  sessions: SessionList;
  isListed: boolean;
  /** Why the list could not be read. */
  listError?: string;

  /** Does nothing once there is a list, because events keep it up to date. */
  loadSessions(): Promise<void>;
  createAndOpenSession(input: CreateSessionInput): Promise<SessionMeta>;
  updateSession(projectId: string, sessionId: string, patch: SessionPatch): Promise<SessionMeta>;
  /** Clears one project or, without an id, all of them. Returns the number of deleted sessions. */
  clearArchivedSessions(projectId?: string, mode?: SessionScope, opts?: ClearArchiveOptions): Promise<number>;
  applyEvent(event: MainEventOf<'sessionMetasChanged' | 'tabState' | 'sessionsChanged'>): void;
}

/** One level is enough, because fields are plain values or objects that contain plain values. */
function isSameEntry(known: SessionMeta, fresh: SessionMeta): boolean {
  const keys = Object.keys(fresh) as (keyof SessionMeta)[];
  const isSame = (key: keyof SessionMeta) => known[key] === fresh[key] || shallow(known[key], fresh[key]);
  return keys.length === Object.keys(known).length && keys.every(isSame);
}

/**
 * Keeps the objects of unchanged entries, and an unchanged list, so that the components that use them don't render
 * again.
 */
function keepingEntries(known: SessionList, fresh: SessionList): SessionList {
  const byId = new Map(known.map((session) => [session.id, session]));
  const next = fresh.map((session) => {
    const before = byId.get(session.id);
    return before && isSameEntry(before, session) ? before : session;
  });
  return keepEqual(known, next);
}

/** A new session comes first, because the main process sorts by latest activity. */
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
        console.error('[sessionDataStore] loadSessions failed:', loggableError(error));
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
      if (!updated) throw new Error("This session could not be changed because its file is missing or can't be read.");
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
        // A project's archive is cleared with one call. Sessions without a project are deleted one by one.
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
      // A list that could not be read before may be readable now.
      else if (get().listError) void get().loadSessions();
    },
  };
});

type AnyId = string | null | undefined;

const findEntry = ({ sessions }: SessionDataState, id: AnyId): SessionMeta | undefined =>
  id ? sessions.find((session) => session.id === id || session.acpSessionId === id) : undefined;

/** Finds a session by its own id or the agent's. */
export const findSessionByAnyId = (id: AnyId): SessionMeta | undefined => findEntry(useSessionDataStore.getState(), id);

/** The same for components, which render again when the session changes. */
export const useSessionEntry = (id: AnyId): SessionMeta | undefined =>
  useSessionDataStore((state) => findEntry(state, id));
