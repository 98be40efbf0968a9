// Measures how quickly the sidebar of the Code tab appears with all stored sessions.
import { writeFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { installFrames, untilShown } from './frames';
import { inTemporaryFolder, type Measurement } from './measurement';
import { openStores } from './storedSessions';
import { withApplication } from './windows';

const PROJECTS = 20;
const OPENINGS = 9;

/** Half of the sessions are archived. */
async function storeSessions(dir: string, count: number): Promise<void> {
  const { projectStore: projects, sessionStore: store } = await openStores(dir);
  for (let project = 0; project < PROJECTS; project++) {
    const { id: projectId } = await projects.createProject({ name: `Project ${project}`, folderPath: dir });
    for (let index = 0; index < count / PROJECTS; index++) {
      const session = store.create({ scope: 'code', title: `Session ${index}`, projectId, cwd: dir });
      const stored = { ...session, archived: index % 2 === 1, messages: [{ role: 'user', content: 'Hello' }] };
      writeFileSync(store.filePath(session.id), JSON.stringify(stored));
      store.evict(session.id);
    }
  }
}

/** Returns the time of the first opening, which reads the lists, and the best time of the others. */
function timeOpenings(count: number): Promise<{ first: number; later: number }> {
  return inTemporaryFolder(async (dir) => {
    await storeSessions(dir, count);
    return withApplication(dir, async ({ page }) => {
      await installFrames(page);
      // Wait for the background work after startup.
      await delay(2000);
      const tab = (name: string) => page.getByRole('tab', { name, exact: true });
      const times: number[] = [];
      for (let opening = 0; opening < OPENINGS; opening++) {
        await tab('Code').hover();
        const isShown = `document.querySelector('nav[aria-label="Sessions"] [data-row]')`;
        times.push(await untilShown(page, isShown, () => tab('Code').click()));
        await delay(300);
        await tab('Chat').click();
        await delay(300);
      }
      return { first: times[0]!, later: Math.min(...times.slice(1)) };
    });
  });
}

export async function benchSidebar(): Promise<Measurement> {
  const few = await timeOpenings(100);
  const many = await timeOpenings(2000);
  return {
    name: `opening "Code" with 2,000 sessions, best of ${OPENINGS}`,
    unit: 'ms',
    value: many.later,
    base: few.later,
    aim: { ratio: 2 },
    note: `baseline: 100; the first, which reads them: ${many.first.toFixed(0)} ms against ${few.first.toFixed(0)} ms`,
  };
}
