// Keeps the artifacts of the design session on screen up to date.
import { useEffect, useLayoutEffect, useRef } from 'react';
import type { ArtifactTarget } from '@/bridge/operations';
import { ipc } from '@/ui/foundation/ipc';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import type { SessionViewState } from '@/ui/foundation/session/types';
import { useDesignArtifactStore } from '@/ui/foundation/stores/designArtifactStore';
import { extractSessionArtifactPaths } from './sessionArtifactPaths';

const watchPayload = (sessionId: string, projectId: string): ArtifactTarget =>
  projectId ? { sessionId, projectId } : { sessionId };

/** What is shown stays as it is when these fail. */
const ignoreFailure = (request: Promise<unknown>): void => void request.catch(() => {});
const watch = (target: ArtifactTarget): void => ignoreFailure(ipc.watchArtifact(target));

/** No path holds it. */
const SEPARATOR = '\0';

/** Asked at every token: the answer is kept for as long as the tool calls are the same. */
const pathsKeys = new WeakMap<SessionViewState['toolCalls'], string>();
function pathsKey(session: SessionViewState | undefined): string {
  if (!session) return '';
  const { toolCalls } = session;
  const known = pathsKeys.get(toolCalls) ?? extractSessionArtifactPaths(toolCalls).join(SEPARATOR);
  pathsKeys.set(toolCalls, known);
  return known;
}

export function useArtifact(sessionId: string, projectId: string): void {
  const paths = useSessionStore(({ sessions }) => pathsKey(sessions[sessionId]));
  // Before the paint: the artifacts of another session must not show for a moment.
  useLayoutEffect(
    () => useDesignArtifactStore.getState().setSessionContext(sessionId, paths ? paths.split(SEPARATOR) : []),
    [sessionId, paths],
  );

  useEffect(() => {
    const target = watchPayload(sessionId, projectId);
    watch(target);
    return () => ignoreFailure(ipc.stopWatchArtifact(target));
  }, [sessionId, projectId]);

  const phase = useSessionStore(({ sessions }) => sessions[sessionId]?.streamPhase ?? 'idle');
  const lastPhase = useRef(phase);
  useEffect(() => {
    // The turn may have made what no watcher has seen.
    if (lastPhase.current === 'streaming' && phase === 'idle') watch(watchPayload(sessionId, projectId));
    lastPhase.current = phase;
  }, [sessionId, projectId, phase]);
}
