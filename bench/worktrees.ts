// Measures how quickly a new session gets its worktree, compared with git alone.
import fs from 'node:fs';
import path from 'node:path';
import type { IpcResult } from '@/bridge/operations';
import { ProjectStore } from '@/main/sessions/projectStore';
import { bestOf, inTemporaryFolder, type Measurement, timed } from './measurement';
import { commitFolder, git } from './repositories';
import { withApplication } from './windows';

export const FILES = 5000;
const DEPENDENCY_FILES = 20_000;
const FILES_IN_A_FOLDER = 50;

export function writeFiles(dir: string, count: number): void {
  for (let index = 0; index < count; index++) {
    const folder = path.join(dir, `folder${Math.floor(index / FILES_IN_A_FOLDER)}`);
    if (index % FILES_IN_A_FOLDER === 0) fs.mkdirSync(folder, { recursive: true });
    fs.writeFileSync(path.join(folder, `file${index}.ts`), `export const value${index} = ${index};\n`.repeat(20));
  }
}

export function benchWorktrees(): Promise<Measurement> {
  return inTemporaryFolder(async (dir) => {
    const folderPath = path.join(dir, 'repo');
    writeFiles(path.join(folderPath, 'src'), FILES);
    writeFiles(path.join(folderPath, 'node_modules'), DEPENDENCY_FILES);
    fs.writeFileSync(path.join(folderPath, '.gitignore'), 'node_modules/\n');
    commitFolder(folderPath);

    const projects = new ProjectStore(path.join(dir, 'data/app-data/projects.json'));
    const { id: projectId } = await projects.createProject({ name: 'Large', folderPath });
    const session = { projectId, title: 'New', scope: 'code', baseRef: 'main', isWorktree: true };
    return withApplication(dir, async ({ page }) => {
      const create = async () => {
        const reply = await page.evaluate<IpcResult>(`vexel.createSession(${JSON.stringify(session)})`);
        if (!reply.ok) throw new Error(reply.error.message);
      };
      let count = 0;
      const best = await bestOf(
        5,
        () => timed(create),
        () => timed(() => git(folderPath, 'worktree', 'add', '--detach', path.join(dir, `bare${count++}`), 'main')),
      );
      return {
        name: `a session with a worktree of ${FILES} files`,
        unit: 'ms',
        ...best,
        aim: { ratio: 1.5 },
        note: 'baseline: git worktree add --detach',
      };
    });
  });
}
