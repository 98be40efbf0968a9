// The artifacts of the design session on screen, and the one that is shown.
import { create } from 'zustand';
import type { MainEvent } from '@/bridge/events';
import {
  type ArtifactPreview,
  type ArtifactSummary,
  defaultPreviewArtifact,
  getArtifactKind,
} from '@/shared/types/artifacts';
import { fileBaseName } from '@/shared/utils/filePaths';
import { errorMessage } from '../errorMessage';
import { ipc } from '../ipc';
import { isSameList } from '../isSameList';
import { filterSessionArtifacts } from './artifactPaths';

interface DesignArtifactState {
  /** All artifacts, newest first. `filterSessionArtifacts` selects those that the user can choose. */
  artifacts: readonly ArtifactSummary[];
  /** The files that the session's tool calls have named. */
  sessionPaths: readonly string[];
  /** The absolute paths of those that a tool call has read or written. The others may never have existed. */
  accessedPaths: readonly string[];
  activeSessionId: string | null;
  selectedPath: string | null;
  /** The last artifact that could be read. It stays on screen until the selected one has been read. */
  preview: ArtifactPreview | null;
  /** Why the selected artifact could not be read the last time. */
  failure: string | null;

  setSessionContext(sessionId: string, sessionPaths?: readonly string[], accessedPaths?: readonly string[]): void;
  /** Resolves when the artifact is shown. Rejects if it can't be read. */
  selectArtifact(path: string): Promise<void>;
  applyEvent(event: MainEvent): void;
}

export const useDesignArtifactStore = create<DesignArtifactState>()((set, get) => {
  // Reads may finish in any order. An earlier request must never replace the result of a later one.
  let latestRequest = 0;
  let shown = 0;

  function show(preview: ArtifactPreview): void {
    shown = ++latestRequest;
    set({ selectedPath: preview.path, preview, failure: null });
  }

  async function read(path: string): Promise<void> {
    const request = ++latestRequest;
    const isWanted = () => get().selectedPath === path && request > shown;
    if (path !== get().selectedPath) set({ selectedPath: path, failure: null });
    try {
      const content = await ipc.readArtifact(path);
      if (!isWanted()) return;
      shown = request;
      set({ preview: { path, content, kind: getArtifactKind(path)! }, failure: null });
    } catch (error) {
      if (!isWanted()) return;
      const { preview } = get();
      const failure = errorMessage(error).replaceAll(path, fileBaseName(path));
      // Hide the preview of another artifact. Otherwise it would be shown under this one's name.
      set({ preview: preview?.path === path ? preview : null, failure });
      throw new Error(failure, { cause: error });
    }
  }

  /** For reads that the user didn't request: only the pane reports a failure. */
  const refresh = (path: string): void => void read(path).catch(() => {});

  function selectDefault(visible: readonly ArtifactSummary[]): void {
    const artifact = defaultPreviewArtifact(visible);
    if (artifact) refresh(artifact.path);
    else set({ selectedPath: null, preview: null, failure: null });
  }

  function visibleArtifacts(): ArtifactSummary[] {
    const { artifacts, sessionPaths, accessedPaths } = get();
    return filterSessionArtifacts(artifacts, sessionPaths, accessedPaths);
  }

  return {
    artifacts: [],
    sessionPaths: [],
    accessedPaths: [],
    activeSessionId: null,
    selectedPath: null,
    preview: null,
    failure: null,

    setSessionContext(sessionId, sessionPaths = get().sessionPaths, accessedPaths = get().accessedPaths) {
      const last = get();
      const isOther = sessionId !== last.activeSessionId;
      const isSame = isSameList(sessionPaths, last.sessionPaths) && isSameList(accessedPaths, last.accessedPaths);
      if (!isOther && isSame) return;
      set({ activeSessionId: sessionId, sessionPaths, accessedPaths, ...(isOther && { artifacts: [] }) });
      const visible = visibleArtifacts();
      if (!visible.some(({ path }) => path === get().selectedPath)) selectDefault(visible);
    },

    async selectArtifact(path) {
      if (visibleArtifacts().some((artifact) => artifact.path === path)) await read(path);
    },

    applyEvent(event) {
      if (event.type !== 'artifactChanged') return;
      const { activeSessionId, selectedPath } = get();
      if (activeSessionId !== null && event.sessionId !== activeSessionId) return;
      const newestBefore = visibleArtifacts()[0]?.path;
      set({ artifacts: event.artifacts });
      const visible = visibleArtifacts();
      const isVisible = (path: string) => visible.some((artifact) => artifact.path === path);

      const preview = event.preview && isVisible(event.preview.path) ? event.preview : undefined;
      const chosen = selectedPath !== null && isVisible(selectedPath) ? selectedPath : undefined;
      // New artifacts are shown as they arrive. Otherwise the user's choice stays and is updated with its file, even if
      // that makes it the newest one.
      const newest = visible[0]?.path;
      const hasNew = newest !== newestBefore && newest !== chosen;
      if (preview && (hasNew || !chosen || chosen === preview.path)) show(preview);
      else if (chosen) refresh(chosen);
      else selectDefault(visible);
    },
  };
});
