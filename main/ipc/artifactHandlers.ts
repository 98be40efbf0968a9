// The files that a design session creates: watched while the page shows them, and read on request.
import { z } from 'zod';
import { sessionArtifactDir } from '@/shared/constants/paths';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const targetSchema = z.object({
  cwd: z.string().trim().optional(),
  sessionId: z.string().trim().min(1).optional(),
  projectId: z.string().optional(),
});
const watchSchema = targetSchema.refine(({ cwd, sessionId }) => cwd || sessionId, 'cwd or sessionId is required');
const readSchema = z.object({ path: z.string().min(1) });

export function artifactHandlers(services: IpcServices): Handlers {
  const { artifactService, artifactWatches, emit } = services;
  return {
    // These two handlers must not wait for anything before they act, so that they take effect in the order of the
    // requests.
    watchArtifact: on(watchSchema, ({ sessionId }) => {
      const { root, id } = findArtifactDir(services, sessionId);
      return artifactWatches.watch(root, id);
    }),
    stopWatchArtifact: on(targetSchema, ({ cwd, sessionId }) => {
      if (cwd === '' && !sessionId) return;
      artifactWatches.stop({ root: cwd || undefined, sessionId });
      const cleared = sessionId ?? (cwd ? null : undefined);
      emit({ type: 'artifactChanged', artifacts: [], preview: null, sessionId: cleared });
    }),
    readArtifact: on(readSchema, ({ path }) => artifactService.readArtifact(path)),
    readArtifactBinary: on(readSchema, ({ path }) => artifactService.readArtifactBinary(path)),
  };
}

/** The folder depends only on the session. Without a session id, the active session is used. */
function findArtifactDir(services: IpcServices, sessionId = services.sessionManager.activeSessionId) {
  const { host, sessionStore } = services;
  if (!sessionId) throw new Error('sessionId is required to resolve design artifacts');
  const session = sessionStore.findMetaSync(sessionId);
  // For a deleted session, the watch would create a folder that nothing ever deletes.
  if (!session) throw new Error('This session no longer exists.');
  const { id, projectId = '' } = session;
  return { root: sessionArtifactDir(host.paths.artifactsDir(), projectId, id), id };
}
