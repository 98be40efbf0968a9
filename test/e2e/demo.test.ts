// Tests what somebody sees who tries the application without an agent.
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { provideDemoData } from '@/scripts/demoData';
import type { Session } from '@/shared/types/session';
import { allowChanges, button, send, useChats } from './conversation';
import { pane, shownLines } from './workPanel';

const { dir, start } = useChats();
const tsc = path.join(import.meta.dirname, '../../node_modules/.bin/tsc');

it('opens with finished work in both modes, and continues it', async () => {
  const dataDir = path.join(dir(), 'data/app-data');
  await provideDemoData({ home: path.join(dir(), 'home'), dataDir });
  const { page } = await start({ delayMs: 0 });
  await pane(page).getByRole('heading', { name: 'The three cranes' }).waitFor();
  await button(page, 'Open diagram full screen').waitFor();

  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  await expect.poll(() => shownLines(page)).toContain('  return sum >= rates.freeFrom ? 0 : rates.parcel;');
  await send(page, 'Go on');
  await allowChanges(page, 'src/giftCards.ts', 'src/cart.ts');
  await page.getByText('"docs/vouchers.md"').waitFor();
  await button(page, 'Reject').click();
  await page.getByText('change nothing else').waitFor();
  // The agent doesn't make the same changes twice.
  await send(page, 'Go on');
  await allowChanges(page, 'docs/vouchers.md', 'src/legacy/receipt.ts');
  await page.getByText('now takes the gift card off the sum').waitFor();
  const { cwd } = JSON.parse(readFileSync(path.join(dataDir, 'sessions/demo-delivery.json'), 'utf8')) as Session;
  execFileSync(tsc, ['--ignoreConfig', '--noEmit', '--strict', 'src/cart.ts'], { cwd, stdio: 'inherit' });
});
