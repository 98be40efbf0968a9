// Creates the stored sessions of a home for a measurement. The migrations of older versions have already run there, as
// in every home that is in use. Otherwise the first start would read all files of the measurement.
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { migrateSessions } from '@/main/app/startupMaintenance';
import { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { ProjectStore } from '@/main/sessions/projectStore';
import { SessionStore } from '@/main/sessions/sessionStore';
import { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { createPathTable, resolveBaseDirs } from '@/shared/constants/paths';

export async function openStores(dir: string) {
  const dataDir = path.join(dir, 'data', 'app-data');
  const paths = createPathTable(() => ({ ...resolveBaseDirs(path.join(dir, 'home'), {}), dataDir }));
  const projectStore = new ProjectStore(paths.projectsFile());
  const stores = {
    projectStore,
    sessionStore: new SessionStore(paths.sessionsDir(), projectStore),
    attachmentBlobStore: new AttachmentBlobStore(paths.attachmentsDir()),
    unsentPrompts: new UnsentPrompts(paths.unsentPromptsFile()),
  };
  await migrateSessions({ host: { paths }, ...stores });
  return { dataDir, ...stores };
}

/** Stores chats with ten prompts each. The order of their files doesn't match their ages. */
export function storeChats(store: SessionStore, count: number): void {
  const messages = Array.from({ length: 10 }, () => ({
    role: 'user' as const,
    content: 'A prompt of some length. '.repeat(40),
  }));
  for (let index = 0; index < count; index++) {
    const updatedAt = new Date(Date.UTC(2025, 0, 1) + ((index * 7919) % count) * 60_000).toISOString();
    const session = store.create({ scope: 'chat', title: `Session ${index}`, cwd: '/home/ana/app' });
    writeFileSync(store.filePath(session.id), JSON.stringify({ ...session, updatedAt, messages }, null, 2));
    store.evict(session.id);
  }
}
