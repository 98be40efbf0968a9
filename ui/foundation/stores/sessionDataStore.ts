// The sessions of each project, as lists show them, and the mode of every session that the page has heard of.
import { replaceEqualDeep } from '@tanstack/react-query';
import { create } from 'zustand';
import type { MainEvent, SessionMetaView } from '@/bridge/events';
import type { ClearArchiveOptions, CreateSessionInput, SessionPatch } from '@/bridge/operations';
import type { SessionScope } from '@/shared/types/session';
import { errorMessage, withoutWords } from '../errorMessage';
import { ipc } from '../ipc';
import { forgetGoneSessions } from './goneSessions';
import { changesOf, withEntry, withoutKeys } from './storeUpdates';

/** Stands for all projects at once where errors and request versions are kept by project. */
export const BULK_ERROR_KEY = '__bulk__';

type SessionList = readonly SessionMetaView[];
type ScopeById = Readonly<Record<string, SessionScope>>;

interface SessionDataState {
  /** By project, in the order in which the main process lists them. A project that was never loaded is absent. */
  sessionsByProject: Readonly<Record<string, SessionList>>;
  sessionScopeById: ScopeById;
  loadingSessions: Readonly<Record<string, boolean>>;
  loadingAllSessions: boolean;
  /** Why the last load of a project's list failed, or under `BULK_ERROR_KEY` the last load of all. */
  sessionListError: Readonly<Record<string, string | null>>;

  loadSessions(projectId: string): Promise<void>;
  loadAllSessions(): Promise<void>;
  createAndOpenSession(input: CreateSessionInput): Promise<SessionMetaView>;
  updateSession(projectId: string, sessionId: string, patch: SessionPatch): Promise<void>;
  deleteSession(projectId: string, sessionId: string, opts?: { deleteWorktree?: boolean }): Promise<void>;
  /** Of one project or of all that are loaded. Gives the number of sessions that were deleted. */
  clearArchivedSessions(projectId?: string, mode?: SessionScope, opts?: ClearArchiveOptions): Promise<number>;
  clearProjectSessions(projectId: string): void;
  tagScopes(items: readonly { id: string; scope: SessionScope }[]): void;
  applyEvent(event: MainEvent): void;
}

/** A list's reply counts only while its request is the newest; a project that is forgotten counts one up too. */
const requestVersions = new Map<string, number>();
const versionOf = (key: string): number => requestVersions.get(key) ?? 0;
function nextVersion(key: string): number {
  requestVersions.set(key, versionOf(key) + 1);
  return versionOf(key);
}

function withScopes(scopes: ScopeById, items: readonly { id: string; scope: SessionScope }[]): ScopeById {
  const news = items.filter(({ id, scope }) => scope && scopes[id] !== scope);
  return news.length === 0 ? scopes : { ...scopes, ...Object.fromEntries(news.map(({ id, scope }) => [id, scope])) };
}

const idsOf = (sessions: SessionList = []): string[] => sessions.map(({ id }) => id);

/** The entries that have not changed stay the same objects, and so does the whole list: they are not drawn again. */
function keepingEntries(known: SessionList, fresh: SessionList): SessionList {
  const byId = new Map(known.map((session) => [session.id, session]));
  const next = fresh.map((session) => replaceEqualDeep(byId.get(session.id), session));
  return next.length === known.length && next.every((session, index) => session === known[index]) ? known : next;
}

/** A project's fresh list in place of the one before, with the scopes of its sessions. */
function withList(
  { sessionsByProject, sessionScopeById }: Pick<SessionDataState, 'sessionsByProject' | 'sessionScopeById'>,
  projectId: string,
  fresh: SessionList,
) {
  const known = sessionsByProject[projectId];
  const gone = forgetGoneSessions(known, fresh);
  return {
    sessionsByProject: withEntry(sessionsByProject, projectId, known ? keepingEntries(known, fresh) : fresh),
    sessionScopeById: withScopes(withoutKeys(sessionScopeById, gone), fresh),
  };
}

/** Only a chat may belong to no project. */
const resolveProjectId = ({ projectId, scope }: SessionMetaView): string | undefined =>
  projectId || (scope === 'chat' ? '' : undefined);

const PATCHED_FIELDS = [
  'title',
  'lastUserPromptAt',
  'status',
  'needsInput',
  'needsInputSince',
  'acpSessionId',
  'pinned',
  // A session whose first start failed gets its folder with a later prompt.
  'cwd',
  'isWorktree',
] as const;

/** Brings the loaded lists up to date with what changes while sessions run. It never adds a session or a list. */
function patchLists(
  lists: SessionDataState['sessionsByProject'],
  metas: SessionList,
): SessionDataState['sessionsByProject'] {
  const metasByProject = new Map<string, Map<string, SessionMetaView>>();
  for (const meta of metas) {
    const projectId = resolveProjectId(meta);
    if (projectId === undefined || !lists[projectId]) continue;
    const known = metasByProject.get(projectId) ?? new Map<string, SessionMetaView>();
    metasByProject.set(projectId, known.set(meta.id, meta));
  }
  const patched: Record<string, SessionList> = {};
  for (const [projectId, byId] of metasByProject) {
    const list = lists[projectId]!;
    const next = list.map((entry) => patchEntry(entry, byId.get(entry.id)));
    if (next.some((entry, index) => entry !== list[index])) patched[projectId] = next;
  }
  return Object.keys(patched).length === 0 ? lists : { ...lists, ...patched };
}

function patchEntry(entry: SessionMetaView, meta: SessionMetaView | undefined): SessionMetaView {
  if (!meta) return entry;
  const news = { ...meta, lastUserPromptAt: meta.lastUserPromptAt ?? entry.lastUserPromptAt };
  if (PATCHED_FIELDS.every((field) => news[field] === entry[field])) return entry;
  return { ...entry, ...Object.fromEntries(PATCHED_FIELDS.map((field) => [field, news[field]])) };
}

/** Deleted sessions leave the list of their project. */
function withoutDeleted(state: SessionDataState, projectId: string, sessionIds: readonly string[]) {
  const list = state.sessionsByProject[projectId] ?? [];
  const gone = new Set(sessionIds);
  const left = list.filter(({ id }) => !gone.has(id));
  return left.length === list.length ? state : withList(state, projectId, left);
}

/** A session that is being deleted is gone long before its files are: its row must not wait for the reply. */
function withoutUnlisted(state: SessionDataState, metas: SessionList): SessionDataState {
  const listed = new Set(idsOf(metas));
  return Object.entries(state.sessionsByProject).reduce((next, [projectId, list]) => {
    const gone = idsOf(list).filter((id) => !listed.has(id));
    return gone.length === 0 ? next : { ...next, ...withoutDeleted(next, projectId, gone) };
  }, state);
}

/** The archive of a project is emptied at once; sessions without one are no project's. */
async function deleteOneByOne(
  sessionIds: readonly string[],
  { deleteWorktrees, deleteWorktreesById = {} }: ClearArchiveOptions,
): Promise<number> {
  for (const id of sessionIds) {
    const deleteWorktree = deleteWorktreesById[id] ?? deleteWorktrees;
    await useSessionDataStore.getState().deleteSession('', id, { deleteWorktree });
  }
  return sessionIds.length;
}

export const useSessionDataStore = create<SessionDataState>()((set, get) => ({
  sessionsByProject: {},
  sessionScopeById: {},
  loadingSessions: {},
  loadingAllSessions: false,
  sessionListError: {},

  async loadSessions(projectId) {
    if (!projectId) return;
    const version = nextVersion(projectId);
    const settle = (state: SessionDataState, error: string | null) => ({
      loadingSessions: { ...state.loadingSessions, [projectId]: false },
      sessionListError: { ...state.sessionListError, [projectId]: error },
    });
    set(({ loadingSessions }) => ({ loadingSessions: { ...loadingSessions, [projectId]: true } }));
    try {
      const sessions = await ipc.listSessions(projectId);
      if (versionOf(projectId) !== version) return;
      set((state) => ({ ...withList(state, projectId, sessions), ...settle(state, null) }));
    } catch (error) {
      if (versionOf(projectId) !== version) return;
      console.error('[sessionDataStore] loadSessions failed:', withoutWords(error));
      set((state) => settle(state, errorMessage(error)));
    }
  },

  async loadAllSessions() {
    const version = nextVersion(BULK_ERROR_KEY);
    const isNewest = () => versionOf(BULK_ERROR_KEY) === version;
    const startVersions = new Map(requestVersions);
    set({ loadingAllSessions: true });
    try {
      const groups = await ipc.listAllSessionsMetas();
      if (!isNewest()) return;
      let next = get();
      for (const { projectId, sessions } of groups) {
        const overtaken = versionOf(projectId) > (startVersions.get(projectId) ?? 0);
        // A newer load or a removal has settled: its state stands.
        if (overtaken && !next.loadingSessions[projectId]) continue;
        next = { ...next, ...withList(next, projectId, sessions) };
        // A load that began later than this one knows more and may still bring its list.
        if (overtaken) continue;
        nextVersion(projectId);
        next.loadingSessions = { ...next.loadingSessions, [projectId]: false };
      }
      const { sessionsByProject, sessionScopeById, loadingSessions, sessionListError } = next;
      set({
        sessionsByProject,
        sessionScopeById,
        loadingSessions,
        sessionListError: { ...sessionListError, [BULK_ERROR_KEY]: null },
        loadingAllSessions: false,
      });
    } catch (error) {
      if (!isNewest()) return;
      console.error('[sessionDataStore] loadAllSessions failed:', withoutWords(error));
      set(({ sessionListError }) => ({
        sessionListError: { ...sessionListError, [BULK_ERROR_KEY]: errorMessage(error) },
        loadingAllSessions: false,
      }));
    }
  },

  async createAndOpenSession(input) {
    const meta = await ipc.createAndOpenSession(input);
    set(({ sessionsByProject, sessionScopeById }) => {
      // The list may have been loaded anew meanwhile, with the session in it.
      const others = (sessionsByProject[input.projectId] ?? []).filter(({ id }) => id !== meta.id);
      return {
        sessionsByProject: { ...sessionsByProject, [input.projectId]: [...others, meta] },
        sessionScopeById: withScopes(sessionScopeById, [meta]),
      };
    });
    return meta;
  },

  async updateSession(projectId, sessionId, patch) {
    const meta = await ipc.updateSession(projectId, sessionId, patch);
    if (!meta) return;
    set(({ sessionsByProject, sessionScopeById }) => {
      const list = sessionsByProject[projectId] ?? [];
      const index = list.findIndex(({ id }) => id === meta.id);
      return {
        sessionScopeById: withScopes(sessionScopeById, [meta]),
        ...(index >= 0 && { sessionsByProject: { ...sessionsByProject, [projectId]: list.with(index, meta) } }),
      };
    });
  },

  async deleteSession(projectId, sessionId, opts) {
    await ipc.deleteSession(projectId, sessionId, opts);
    set((state) => withoutDeleted(state, projectId, [sessionId]));
  },

  async clearArchivedSessions(projectId, mode, opts = {}) {
    const lists = get().sessionsByProject;
    const known = projectId ? (lists[projectId] ?? []) : Object.values(lists).flat();
    const archived = known.filter((session) => session.archived && (!mode || session.scope === mode));
    const clearProject = async (id: string) => {
      const sessionIds = idsOf(archived.filter((session) => session.projectId === id));
      if (!id) return deleteOneByOne(sessionIds, opts);
      const { deletedCount } = await ipc.clearArchivedSessions(id, mode, opts);
      set((state) => withoutDeleted(state, id, sessionIds));
      return deletedCount;
    };
    const counts = await Promise.all([...new Set(archived.map((session) => session.projectId))].map(clearProject));
    return counts.reduce((sum, count) => sum + count, 0);
  },

  clearProjectSessions(projectId) {
    if (!projectId) return;
    nextVersion(projectId);
    set(({ sessionsByProject, sessionScopeById, loadingSessions, sessionListError }) => ({
      sessionsByProject: withoutKeys(sessionsByProject, [projectId]),
      sessionScopeById: withoutKeys(sessionScopeById, idsOf(sessionsByProject[projectId])),
      loadingSessions: withoutKeys(loadingSessions, [projectId]),
      sessionListError: withoutKeys(sessionListError, [projectId]),
    }));
  },

  tagScopes: (items) =>
    set((state) => changesOf(state, { sessionScopeById: withScopes(state.sessionScopeById, items) })),

  applyEvent(event) {
    if (event.type === 'sessionsChanged') {
      if (get().sessionListError[BULK_ERROR_KEY]) void get().loadAllSessions();
      else if (event.projectId) void get().loadSessions(event.projectId);
    } else if (event.type === 'sessionMetasChanged') {
      set((state) => {
        const { sessionsByProject, sessionScopeById } = withoutUnlisted(state, event.sessions);
        return changesOf(state, {
          sessionsByProject: patchLists(sessionsByProject, event.sessions),
          sessionScopeById: withScopes(sessionScopeById, event.sessions),
        });
      });
    }
  },
}));

/** By the session's own id or the harness's. */
export function findSessionByAnyId(id: string | null | undefined): SessionMetaView | null {
  if (!id) return null;
  for (const sessions of Object.values(useSessionDataStore.getState().sessionsByProject)) {
    const found = sessions.find((session) => session.acpSessionId === id || session.id === id);
    if (found) return found;
  }
  return null;
}
