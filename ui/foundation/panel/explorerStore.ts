// The state of the files and changes views of each session. It is kept until the page is reloaded.
import { create } from 'zustand';
import { changesOf, withEntry, withoutKeys } from '../stores/storeUpdates';

export const CHANGE_SCOPES = ['uncommitted', 'staged', 'branch'] as const;
export type ChangeScope = (typeof CHANGE_SCOPES)[number];

/** A request to show a file's change. A repeated request for the same file gets a new number. */
export interface ChangesNavTarget {
  path: string;
  seq: number;
}

type BySession<T> = Readonly<Record<string, T>>;

/** Keyed by session id. Paths are relative to the session's folder, with forward slashes. */
interface ExplorerState {
  selectedFilePath: BySession<string>;
  /** Absent for a file. */
  selectedFileKind: BySession<'file' | 'dir'>;
  expandedDirs: BySession<ReadonlySet<string>>;
  /** Absent until the user chooses between split and inline diffs. */
  sideBySide: BySession<boolean>;
  changeScope: BySession<ChangeScope>;
  changesNavTarget: BySession<ChangesNavTarget>;
  changesNavSeq: BySession<number>;

  setSideBySide(sessionId: string, value: boolean): void;
  setChangeScope(sessionId: string, scope: ChangeScope): void;
  navigateToChange(sessionId: string, path: string): void;
  clearChangesNavTarget(sessionId: string): void;
  setSelectedFilePath(sessionId: string, path: string): void;
  toggleDir(sessionId: string, dirPath: string): void;
  /** Selects the file and expands the folders around it. */
  openFileInExplorer(sessionId: string, path: string): void;
  openDirInExplorer(sessionId: string, dirPath: string): void;
}

export const selectChangeScope = (
  { changeScope }: Pick<ExplorerState, 'changeScope'>,
  sessionId: string,
): ChangeScope => changeScope[sessionId] ?? 'uncommitted';

/** The outermost folder comes first. */
export const ancestorDirs = (path: string): string[] =>
  path
    .split('/')
    .slice(0, -1)
    .map((_, index, names) => names.slice(0, index + 1).join('/'))
    .filter((dir) => dir !== '.');

const NO_DIRS: ReadonlySet<string> = new Set();

export const useWorkPanelExplorerStore = create<ExplorerState>()((set) => {
  /** Changes a session's values. Subscribers are only notified if one of them is new. */
  const update = (sessionId: string, change: (state: ExplorerState) => Partial<ExplorerState>) =>
    set((state) => (sessionId ? changesOf(state, change(state)) : state));

  const reveal = (sessionId: string, path: string, kind: 'file' | 'dir', dirs: string[]) =>
    update(sessionId, ({ expandedDirs, selectedFilePath, selectedFileKind }) => {
      const open = expandedDirs[sessionId] ?? NO_DIRS;
      const isOpen = dirs.every((dir) => open.has(dir));
      return {
        expandedDirs: isOpen
          ? expandedDirs
          : withEntry<ReadonlySet<string>>(expandedDirs, sessionId, new Set([...open, ...dirs])),
        selectedFilePath: withEntry(selectedFilePath, sessionId, path),
        selectedFileKind: withEntry(selectedFileKind, sessionId, kind),
      };
    });

  return {
    selectedFilePath: {},
    selectedFileKind: {},
    expandedDirs: {},
    sideBySide: {},
    changeScope: {},
    changesNavTarget: {},
    changesNavSeq: {},

    setSideBySide: (sessionId, value) =>
      update(sessionId, ({ sideBySide }) => ({ sideBySide: withEntry(sideBySide, sessionId, value) })),
    setChangeScope: (sessionId, scope) =>
      update(sessionId, ({ changeScope }) => ({ changeScope: withEntry(changeScope, sessionId, scope) })),
    navigateToChange(sessionId, path) {
      if (!path) return;
      update(sessionId, ({ changesNavTarget, changesNavSeq }) => {
        const seq = (changesNavSeq[sessionId] ?? 0) + 1;
        return {
          changesNavTarget: { ...changesNavTarget, [sessionId]: { path, seq } },
          changesNavSeq: { ...changesNavSeq, [sessionId]: seq },
        };
      });
    },
    clearChangesNavTarget: (sessionId) =>
      update(sessionId, ({ changesNavTarget }) => ({ changesNavTarget: withoutKeys(changesNavTarget, [sessionId]) })),
    setSelectedFilePath: (sessionId, path) => reveal(sessionId, path, 'file', []),
    toggleDir: (sessionId, dirPath) =>
      update(sessionId, ({ expandedDirs }) => {
        const dirs = new Set(expandedDirs[sessionId]);
        if (!dirs.delete(dirPath)) dirs.add(dirPath);
        return { expandedDirs: { ...expandedDirs, [sessionId]: dirs } };
      }),
    openFileInExplorer: (sessionId, path) => reveal(sessionId, path, 'file', ancestorDirs(path)),
    openDirInExplorer(sessionId, dirPath) {
      if (dirPath && dirPath !== '.') reveal(sessionId, dirPath, 'dir', [...ancestorDirs(dirPath), dirPath]);
    },
  };
});
