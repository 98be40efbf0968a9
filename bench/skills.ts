// Measures how quickly the settings show a skill that another program has changed.
import { mkdirSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { installFrames, observe } from './frames';
import { bestOf, inTemporaryFolder, type Measurement, timed, wallClock } from './measurement';
import { withApplication } from './windows';

const SKILLS = 200;
const ROUNDS = 4;
/** How long the folder must be quiet before it is read. */
const QUIET_MS = 300;

/**
 * The body is 100 lines of 17 characters, so each read handles 1,700 characters besides the
 * header. The write is synchronous, so the file is complete on return.
 */
const writeSkill = (file: string, name: string, description: string): void =>
  writeFileSync(file, `---\nname: ${name}\ndescription: ${description}\n---\n${'Do it like this.\n'.repeat(100)}`);

/** Creates skills in the home of the application that uses this folder, and returns their files. */
export function storeSkills(dir: string, count: number): string[] {
  return Array.from({ length: count }, (_, index) => {
    // Index 7 gives `skill-007`. The benchmark below relies on index 0 giving `skill-000`, both
    // for the file it changes and for the title it waits for.
    const name = `skill-${String(index).padStart(3, '0')}`;
    const folder = path.join(dir, 'home/.config/vexel/harness/skills', name);
    mkdirSync(folder, { recursive: true });
    const file = path.join(folder, 'SKILL.md');
    writeSkill(file, name, `Does the work number ${index}`);
    return file;
  });
}

export function benchSavingSkill(): Promise<Measurement> {
  return inTemporaryFolder(async (dir) => {
    const files = storeSkills(dir, SKILLS);
    return withApplication(dir, async ({ page }) => {
      await installFrames(page);
      await page.getByRole('button', { name: 'Open settings' }).click();
      await page.getByRole('button', { name: 'Skills', exact: true }).click();
      // Waits until the list is on screen, so that loading it isn't counted in the first round.
      await page.getByTitle('skill-000', { exact: true }).waitFor();
      let saved = 0;
      const save = async () => {
        // Vary the time relative to periodic work.
        await delay(1000 + Math.random() * 100);
        // The count makes each description new. In round 3 the page looks for "Saved 3 times",
        // which the row left by round 2 can't match.
        const description = `Saved ${++saved} times`;
        const isShown = `document.querySelector('td[title="${description}"]')`;
        // Watching begins before the file is written, and the returned function is awaited only
        // afterwards. Otherwise a quick change could appear unobserved.
        const shownAt = await observe<number>(
          page,
          `let shownAt; await frames(() => ${isShown}, (isShown, now) => isShown && (shownAt = now)); return shownAt;`,
        );
        // Read before the write, so the result includes the time for writing.
        const savedAt = wallClock();
        writeSkill(files[0]!, 'skill-000', description);
        return (await shownAt()) - savedAt;
      };
      // Reads all files at once. If that takes 10 ms, the baseline is 300 + 10 = 310 ms.
      const readBare = () => timed(() => Promise.all(files.map((file) => fs.readFile(file, 'utf8'))));
      return {
        name: `showing a changed skill, one of ${SKILLS}`,
        unit: 'ms',
        ...(await bestOf(ROUNDS, save, async () => QUIET_MS + (await readBare()))),
        aim: { ratio: 1.3 },
        note: `baseline: ${QUIET_MS} ms of waiting, and reading all`,
      };
    });
  });
}
