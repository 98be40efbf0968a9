// What the design session on screen has made, and the one artifact of it that shows.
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
  /** All of them, the newest first. What is offered is `filterSessionArtifacts` of them. */
  artifacts: readonly ArtifactSummary[];
  /** What the session's tool calls have touched. */
  sessionPaths: readonly string[];
  activeSessionId: string | null;
  selectedPath: string | null;
  /** The last artifact that could be read. It stays until the selected one has been read, too. */
  preview: ArtifactPreview | null;
  /** Why the selected artifact could not be read last. */
  failure: string | null;

  setSessionContext(sessionId: string, sessionPaths?: readonly string[]): void;
  /** Ends when the artifact shows. Fails when it can't be read. */
  selectArtifact(path: string): Promise<void>;
  applyEvent(event: MainEvent): void;
}

export const useDesignArtifactStore = create<DesignArtifactState>()((set, get) => {
  // Reads end in any order: what was asked for earlier never takes the place of something newer.
  let asked = 0;
  let shown = 0;

  function show(preview: ArtifactPreview): void {
    shown = ++asked;
    set({ selectedPath: preview.path, preview, failure: null });
  }

  async function read(path: string): Promise<void> {
    const request = ++asked;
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
      // Another artifact would stand there under the name of this one.
      const failure = errorMessage(error).replaceAll(path, fileBaseName(path));
      set({ preview: preview?.path === path ? preview : null, failure });
      throw new Error(failure, { cause: error });
    }
  }

  /** Nobody has asked for it, so that the pane alone tells of a failure. */
  const refresh = (path: string): void => void read(path).catch(() => {});

  function selectDefault(visible: readonly ArtifactSummary[]): void {
    const artifact = defaultPreviewArtifact(visible);
    if (artifact) refresh(artifact.path);
    else set({ selectedPath: null, preview: null, failure: null });
  }

  const visibleArtifacts = () => filterSessionArtifacts(get().artifacts, get().sessionPaths);

  return {
    artifacts: [],
    sessionPaths: [],
    activeSessionId: null,
    selectedPath: null,
    preview: null,
    failure: null,

    setSessionContext(sessionId, sessionPaths = get().sessionPaths) {
      const isOther = sessionId !== get().activeSessionId;
      if (!isOther && isSameList(sessionPaths, get().sessionPaths)) return;
      set({ activeSessionId: sessionId, sessionPaths, ...(isOther && { artifacts: [] }) });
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
      // Something new is shown as it comes. Otherwise the user's choice stays, and follows its file.
      if (preview && (visible[0]?.path !== newestBefore || !chosen || chosen === preview.path)) show(preview);
      else if (chosen) refresh(chosen);
      else selectDefault(visible);
    },
  };
});
