// Imports the first storage layout: a folder of conversations, and a folder with the tasks of each project's board.
// Nothing is lost: files that can't be imported completely stay in their old folder, which is renamed.
import fs from 'node:fs/promises';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { makePrivateDir } from '@/main/core/privateFiles';
import type { Project } from '@/shared/types/project';
import { isSessionId } from '@/shared/types/session';
import { readStoredMessages } from '@/shared/types/storedMessages';
import type { RawSession } from '@/shared/types/storedSession';
import {
  legacyConversationSchema,
  legacyId,
  legacyTaskSchema,
  mergeConversationAndTask,
  orphanTaskToSession,
  type LegacyTask,
} from './legacyRecords';
import { fileExists, readJson, readRecord, runOnceGuarded, writeRecord } from './storedRecords';

const log = createLogger('sessionMigration');

export interface FirstLayout {
  conversationsDir: string;
  tasksDir: string;
}

interface StoredTask {
  task: LegacyTask;
  file: string;
}

export async function runSessionMigration(
  sessionsDir: string,
  { conversationsDir, tasksDir }: FirstLayout,
  getProjects: () => Promise<Project[]>,
): Promise<void> {
  await runOnceGuarded(path.join(sessionsDir, '.migrated'), async () => {
    await makePrivateDir(sessionsDir);
    const hasOldData = (await fileExists(conversationsDir)) || (await fileExists(tasksDir));
    if (!hasOldData) return { migrated: true, nothingToMigrate: true };
    const defaultProjects = (await getProjects()).filter(({ isDefault }) => isDefault);
    const importer = new Importer(sessionsDir, new Set(defaultProjects.map(({ id }) => id)));
    const tasks = await importer.readTasks(tasksDir);
    await importer.importConversations(conversationsDir, tasks);
    await importer.importTasks(tasks);
    // Everything has been written, so the old files can be deleted.
    await importer.removeImported(conversationsDir);
    await importer.removeImported(tasksDir);
    return { migrated: true };
  });
}

class Importer {
  /** Old files whose entire content is now in session files. */
  private readonly imported = new Set<string>();

  constructor(
    private readonly sessionsDir: string,
    private readonly defaultProjectIds: ReadonlySet<string>,
  ) {}

  /** Returns the tasks by the conversation that they belong to. If two belong to the same one, the later one wins. */
  async readTasks(dir: string): Promise<Map<string, StoredTask>> {
    const tasks = new Map<string, StoredTask>();
    for (const file of (await jsonFiles(dir)).filter((name) => !path.basename(name).startsWith('_'))) {
      const items = readJson(file);
      if (!Array.isArray(items)) continue;
      this.imported.add(file);
      for (const item of items) {
        const { data: task } = legacyTaskSchema.safeParse(item);
        const replaced = task && tasks.get(legacyId(task));
        if (!task) this.imported.delete(file);
        else tasks.set(legacyId(task), { task, file });
        if (replaced) this.imported.delete(replaced.file);
      }
    }
    return tasks;
  }

  /** Removes the tasks that have a conversation from the map. */
  async importConversations(dir: string, tasks: Map<string, StoredTask>): Promise<void> {
    for (const file of await jsonFiles(dir)) {
      const { data: conversation } = legacyConversationSchema.safeParse(readRecord(file));
      if (!conversation) continue;
      const id = legacyId(conversation);
      const stored = tasks.get(id);
      tasks.delete(id);
      const isWritten = await this.write(mergeConversationAndTask(conversation, stored?.task, this.defaultProjectIds));
      const { messages = [] } = conversation;
      if (isWritten && readStoredMessages(messages).length === messages.length) this.imported.add(file);
      if (!isWritten && stored) this.imported.delete(stored.file);
    }
  }

  async importTasks(tasks: ReadonlyMap<string, StoredTask>): Promise<void> {
    for (const { task, file } of tasks.values()) {
      if (!(await this.write(orphanTaskToSession(task, this.defaultProjectIds)))) this.imported.delete(file);
    }
  }

  /** Returns false if the id isn't valid, or if the session already exists: it may have been continued since then. */
  private async write(record: RawSession): Promise<boolean> {
    if (!isSessionId(record.id)) return false;
    const file = path.join(this.sessionsDir, `${record.id}.json`);
    if (await fileExists(file)) return false;
    await writeRecord(file, record);
    return true;
  }

  async removeImported(dir: string): Promise<void> {
    for (const file of this.imported) if (path.dirname(file) === dir) await fs.rm(file);
    const isGone = await fs.rmdir(dir).then(
      () => true,
      (error: unknown) => isEnoent(error),
    );
    if (isGone) return;
    const kept = `${dir}.not-imported-${new Date().toISOString().replaceAll(':', '-')}`;
    await fs.rename(dir, kept);
    const { length: count } = await fs.readdir(kept).catch(() => []);
    log.warn({ count }, 'old files that could not be imported completely were kept in', kept);
  }
}

/** If an existing folder can't be listed, the import stops. The user can fix that, and the next startup retries. */
async function jsonFiles(dir: string): Promise<string[]> {
  const names = (await fileExists(dir)) ? await fs.readdir(dir) : [];
  return names.filter((name) => name.endsWith('.json')).map((name) => path.join(dir, name));
}
