// Opens what a conversation names: in the work panel beside it, or, where that cannot show it, with the operating system.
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
  /** Relative to the session's folder; null for what lies elsewhere. */
  workspacePath: string | null;
  probe: Pick<PathProbe, 'kind' | 'mimeType'>;
  panel: WorkPanelStore | null;
  sessionId: string | undefined;
  range?: LineRange;
}

export function openFileLink({ absolutePath, workspacePath, probe, panel, sessionId, range }: FileLink): void {
  const askOutside = useExternalFileOpenStore.getState().request;
  const state = sessionId ? panel?.getState() : undefined;
  if (probe.kind === 'dir') {
    // A chat's panel has no files tree to show it in.
    if (state?.filesExplorer && workspacePath && workspacePath !== '.')
      openDirInWorkPanel(state, sessionId!, workspacePath);
    else askOutside(absolutePath, null, 'dir');
  } else if (state && probe.kind === 'file' && canPreviewFile(absolutePath, probe.mimeType)) {
    openInWorkPanel(state, sessionId!, workspacePath ?? absolutePath, { range });
  } else {
    askOutside(absolutePath);
  }
}

const never = () => () => {};

/** The folder of the session on screen. */
export function useActiveSessionCwd(): string | undefined {
  const store = useContext(ModeSessionContext)?.store;
  return useSyncExternalStore(store?.subscribe ?? never, () => store && activeSession(store.getState())?.cwd);
}

/** False for a session in a remote workspace: the files that its conversation names lie there, whatever lies here. */
export function useHasFilesHere(): boolean {
  const store = useContext(ModeSessionContext)?.store;
  const id = useSyncExternalStore(store?.subscribe ?? never, () => store?.getState().activeSessionId);
  return !isRemoteSession(useSessionEntry(id));
}

/**
 * Opens the file or folder at an absolute path, once it is known what lies there. Of several clicks on one link the last
 * one counts, and none once another session is on the screen.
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
 * Opens a path as the composer and previews write it: absolute, or relative to the session's folder. Without a folder,
 * files are looked for in the home folder.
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
