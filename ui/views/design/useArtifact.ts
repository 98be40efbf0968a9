// Keeps the artifacts of the design session on screen up to date.
import { useEffect, useLayoutEffect, useRef } from 'react';
import type { ArtifactTarget } from '@/bridge/operations';
import { isAbsolutePath } from '@/shared/utils/filePaths';
import { resolveAgainstCwd } from '@/ui/components/markdown/fileReferences';
import { ipc } from '@/ui/foundation/ipc';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import type { SessionViewState } from '@/ui/foundation/session/types';
import { useDesignArtifactStore } from '@/ui/foundation/stores/designArtifactStore';
import { extractSessionArtifactPaths } from './sessionArtifactPaths';

const watchPayload = (sessionId: string, projectId: string): ArtifactTarget =>
  projectId ? { sessionId, projectId } : { sessionId };

/** If a request fails, the artifacts on screen stay as they are. */
const ignoreFailure = (request: Promise<unknown>): void => void request.catch(() => {});
const watch = (target: ArtifactTarget): void => ignoreFailure(ipc.watchArtifact(target));

/** Returns the paths that the tool calls have named, and those that they have read or written, as JSON. */
function findPaths(toolCalls: SessionViewState['toolCalls']): string {
  const calls = [...toolCalls.values()];
  const successful = calls.filter(({ status }) => status === 'done');
  return JSON.stringify([extractSessionArtifactPaths(calls), extractSessionArtifactPaths(successful)]);
}

/** Caches the paths of unchanged tool calls, because they are needed for every token. */
const pathsKeys = new WeakMap<SessionViewState['toolCalls'], string>();
function pathsKey(session: SessionViewState | undefined): string {
  if (!session) return '[[],[]]';
  const { toolCalls } = session;
  const known = pathsKeys.get(toolCalls) ?? findPaths(toolCalls);
  pathsKeys.set(toolCalls, known);
  return known;
}

export function useArtifact(sessionId: string, projectId: string): void {
  const paths = useSessionStore(({ sessions }) => pathsKey(sessions[sessionId]));
  const cwd = useSessionStore(({ sessions }) => sessions[sessionId]?.cwd);
  // Use a layout effect, otherwise another session's artifacts would be painted for a moment.
  useLayoutEffect(() => {
    const [named, accessed] = JSON.parse(paths) as [string[], string[]];
    const files = accessed.map((path) => (isAbsolutePath(path) ? path : resolveAgainstCwd(path, cwd)));
    useDesignArtifactStore.getState().setSessionContext(sessionId, named, files);
  }, [sessionId, paths, cwd]);

  useEffect(() => {
    const target = watchPayload(sessionId, projectId);
    watch(target);
    return () => ignoreFailure(ipc.stopWatchArtifact(target));
  }, [sessionId, projectId]);

  const phase = useSessionStore(({ sessions }) => sessions[sessionId]?.streamPhase ?? 'idle');
  const lastPhase = useRef(phase);
  useEffect(() => {
    // Check again, because the watcher may have missed changes during the turn.
    if (lastPhase.current === 'streaming' && phase === 'idle') watch(watchPayload(sessionId, projectId));
    lastPhase.current = phase;
  }, [sessionId, projectId, phase]);
}
