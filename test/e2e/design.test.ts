// Design mode of the real window: a page runs beside the conversation, and follows what happens to its file.
import { readdirSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { send, turnEnded, useChats } from './conversation';

const { start } = useChats();

it('shows the page that the agent writes, running, and each change of it from where the user has scrolled to', async () => {
  const { page, dataDir } = await start();
  await page.getByRole('tab', { name: 'Design', exact: true }).click();
  await send(page, '/script design');
  const artifact = page.frameLocator('iframe[title="Artifact preview"]').last();
  const heading = artifact.getByRole('heading', { level: 1 });
  await expect.poll(() => heading.textContent()).toBe('A berth for every night');
  await turnEnded(page);
  // Its picture is a file beside it.
  const pictureWidth = () => artifact.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(pictureWidth).toBeGreaterThan(9);
  await artifact.getByRole('button').click();
  await artifact.getByRole('button', { name: 'Boats: 1' }).click();
  await artifact.getByRole('button', { name: 'Boats: 2' }).waitFor();

  const artifacts = path.join(dataDir, 'artifacts');
  const name = readdirSync(artifacts, { recursive: true, encoding: 'utf8' }).find((file) =>
    file.endsWith('index.html'),
  );
  const file = path.join(artifacts, name!);
  const picture = path.join(path.dirname(file), 'harbour view.svg');
  writeFileSync(picture, '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  await expect.poll(pictureWidth).toBe(9);
  const write = (title: string) => {
    writeFileSync(
      `${file}.new`,
      `<h1>${title}</h1><p style="height: 5000px">Much more</p><a href="%zz">Nowhere</a><a href="notes.md">Notes</a>`,
    );
    renameSync(`${file}.new`, file);
  };
  write('First');
  await artifact.getByRole('heading', { name: 'First' }).evaluate(async () => {
    scrollTo(0, 700);
    // The page has been told by then.
    for (const _ of [1, 2]) await new Promise((resolve) => requestAnimationFrame(resolve));
  });
  await expect.poll(() => page.locator('iframe').count()).toBe(1);
  write('Second');
  await artifact.getByRole('heading', { name: 'Second' }).waitFor();
  await expect.poll(() => heading.evaluate(() => scrollY)).toBe(700);

  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  for (const name of ['Nowhere', 'Notes']) await artifact.getByRole('link', { name }).click();
  await page.getByRole('heading', { name: 'Notes' }).waitFor();
  expect(await page.locator('iframe').count()).toBe(0);
  expect(errors).toEqual([]);
});
