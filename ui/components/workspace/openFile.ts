// Opens files and folders that a conversation mentions: in the work panel or, if the panel can't show them, with the
// operating system.
import { useCallback, useContext, useRef, useSyncExternalStore } from 'react';
import type { PathProbe } from '@/bridge/operations';
import { isRemoteSession } from '@/shared/types/session';
import { isAbsolutePath, relativeToCwd, toAbsolutePath } from '@/shared/utils/filePaths';
import type { LineRange } from '@/ui/foundation/panel/fileRevealStore';
import { openDirInWorkPanel, openInWorkPanel } from '@/ui/foundation/panel/openInWorkPanel';
import type { WorkPanelStore } from '@/ui/foundation/panel/workPanelStore';
import { useWorkPanelStoreApi } from '@/ui/foundation/panel/workPanelStores';
import { ModeSessionContext } from '@/ui/foundation/session/modeSession';
import { activeSession } from '@/ui/foundation/session/sessionRecord';
import { useExternalFileOpenStore } from '@/ui/foundation/stores/externalFileOpenStore';
import { useSessionEntry } from '@/ui/foundation/stores/sessionDataStore';
import { type FileRef, normalizePath, toForwardSlashes } from '../markdown/fileReferences';
import { canPreviewFile } from './fileKinds';
import { pathKindProbe } from './pathProbe';

interface FileLink {
  absolutePath: string;
  /** Relative to the session's folder; null for a path outside it. */
  workspacePath: string | null;
  probe: Pick<PathProbe, 'kind' | 'mimeType'>;
  panel: WorkPanelStore | null;
  sessionId: string | undefined;
  range?: LineRange;
}

export function openFileLink({ absolutePath, workspacePath, probe, panel, sessionId, range }: FileLink): void {
  const askHowToOpen = useExternalFileOpenStore.getState().request;
  const state = sessionId ? panel?.getState() : undefined;
  if (probe.kind === 'dir') {
    // A chat's panel has no file tree that could show the folder.
    if (state?.filesExplorer && workspacePath && workspacePath !== '.')
      openDirInWorkPanel(state, sessionId!, workspacePath);
    else askHowToOpen(absolutePath, null, 'dir');
  } else if (state && probe.kind === 'file' && canPreviewFile(absolutePath, probe.mimeType)) {
    openInWorkPanel(state, sessionId!, workspacePath ?? absolutePath, { range });
  } else {
    askHowToOpen(absolutePath);
  }
}

const never = () => () => {};

/** The folder of the session on screen. */
export function useActiveSessionCwd(): string | undefined {
  const store = useContext(ModeSessionContext)?.store;
  return useSyncExternalStore(store?.subscribe ?? never, () => store && activeSession(store.getState())?.cwd);
}

/**
 * False for a session in a remote workspace, because the files that its conversation mentions are there, even if this
 * machine has the same paths.
 */
export function useHasLocalFiles(): boolean {
  const store = useContext(ModeSessionContext)?.store;
  const id = useSyncExternalStore(store?.subscribe ?? never, () => store?.getState().activeSessionId);
  return !isRemoteSession(useSessionEntry(id));
}

/**
 * Opens the file or folder at an absolute path after checking what it is. If the user clicks the same link again during
 * the check, only the last click counts. If the user switches to another session, nothing is opened.
 */
export function useOpenFileRef(cwd: string | undefined): (ref: FileRef) => Promise<void> {
  const store = useContext(ModeSessionContext)?.store;
  const panel = useWorkPanelStoreApi();
  const latest = useRef(0);
  return useCallback(
    async (ref) => {
      if (!isAbsolutePath(ref.path)) return;
      const path = normalizePath(toForwardSlashes(ref.path));
      const call = ++latest.current;
      const sessionId = store?.getState().activeSessionId;
      const probe = await pathKindProbe.probe(path, cwd);
      if (call !== latest.current || store?.getState().activeSessionId !== sessionId) return;
      const workspacePath = probe.cwdRelative ?? relativeToCwd(cwd, path);
      openFileLink({ absolutePath: path, workspacePath, probe, panel, sessionId, range: ref.range });
    },
    [store, panel, cwd],
  );
}

/**
 * Opens a path as the composer and the previews write it: absolute, or relative to the session's folder. Without a
 * folder, the path is relative to the home folder.
 */
export function useOpenFile(cwd: string | undefined): (path: string) => void {
  const store = useContext(ModeSessionContext)?.store;
  const panel = useWorkPanelStoreApi();
  return useCallback(
    (path) => {
      const sessionId = store?.getState().activeSessionId;
      if (sessionId && panel && !isAbsolutePath(path)) {
        openInWorkPanel(panel.getState(), sessionId, path);
        return;
      }
      const editor = document.activeElement?.closest<HTMLElement>('[contenteditable="true"]') ?? null;
      useExternalFileOpenStore.getState().request(toAbsolutePath(cwd ?? '~', path), editor);
    },
    [store, panel, cwd],
  );
}
