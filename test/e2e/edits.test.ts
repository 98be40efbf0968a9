// An edit's diff in the real window, from its announcement on.
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { button, send, useChats } from './conversation';

const { dir, start } = useChats();

it('shows the diff of an edit that still runs, to a new page too, and copies its lines as they are', async () => {
  const newText = 'one\n\n\n  two';
  const diffs = [{ path: 'a.ts', newText }];
  const { page } = await start({
    prompts: [[{ tool: { name: 'edit', kind: 'edit', diffs, gate: gateIn(dir()).file } }]],
  });
  await send(page, 'Edit it');
  const header = button(page, /^Editing.*\+4/);
  await header.waitFor();
  await page.reload();
  await header.click();

  await page
    .getByRole('group', { name: 'Changes in a.ts' })
    .evaluate((rows) => getSelection()!.selectAllChildren(rows));
  await page.keyboard.press('ControlOrMeta+c');
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(newText);
});
