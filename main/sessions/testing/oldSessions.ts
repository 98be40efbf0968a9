// A folder of session files as earlier versions left them, and a store that uses it.
import fs from 'node:fs';
import path from 'node:path';
import type { Project } from '@/shared/types/project';
import { ProjectStore } from '../projectStore';
import { SessionStore } from '../sessionStore';

export type Stored = Record<string, unknown>;

export function oldSessions(dir: string, projects: Partial<Project>[] = []) {
  const sessionsDir = path.join(dir, 'sessions');
  const projectsFile = path.join(dir, 'projects.json');
  const place = (name: string) => path.join(sessionsDir, name);
  fs.mkdirSync(sessionsDir);
  fs.writeFileSync(projectsFile, JSON.stringify({ version: 2, projects }));
  const projectStore = new ProjectStore(projectsFile);
  return {
    projectStore,
    store: new SessionStore(sessionsDir, projectStore),
    /** Writes the record to the file named after its id, or to `name`. */
    put(record: Stored, name = `${String(record.id)}.json`): void {
      fs.writeFileSync(place(name), JSON.stringify(record));
    },
    read: (name: string) => JSON.parse(fs.readFileSync(place(name), 'utf8')) as Stored,
    /** The session files with the time of their last change. */
    files: () =>
      Object.fromEntries(
        fs
          .readdirSync(sessionsDir)
          .filter((name) => !name.startsWith('.'))
          .map((name) => [name, fs.statSync(place(name)).mtimeMs]),
      ),
    place,
  };
}
