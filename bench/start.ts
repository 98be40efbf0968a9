// Measures how long the user waits for the application to start, and what it costs while idle.
import fs from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { getConnectorCatalog } from '@/main/connectors/catalog/catalog';
import { connectorServerId } from '@/shared/mcp/servers';
import { startApi } from '@/test/doubles/api/start';
import { writeMcpServers } from '@/test/e2e/mcpSection';
import { bestOf, inTemporaryFolder, median, type Measurement, wallClock } from './measurement';
import { storeSkills } from './skills';
import { openStores, storeChats } from './storedSessions';
import { storeTasks } from './tasks';
import {
  bareNodeMemory,
  type Opened,
  residentMemory,
  withApplication,
  withBlankPage,
  withNewApplication,
} from './windows';

const STARTS = 3;
const PINGS = 300;

/** Measures the time from the start of the process, in a home that is in use. The baseline is a blank page. */
export function benchStart(): Promise<Measurement[]> {
  return inTemporaryFolder(async (dir) => {
    const { sessionStore } = await openStores(dir);
    storeChats(sessionStore, 300);
    storeSkills(dir, 10);
    await storeTasks(dir, 5);
    const readyAfter: number[] = [];
    const application = () => {
      const startedAt = wallClock();
      return withApplication(dir, async (opened) => {
        readyAfter.push((await readyAt(opened)) - startedAt);
        return opened.paintedAfter;
      });
    };
    const blank = () => withBlankPage(dir, async ({ paintedAfter }) => paintedAfter);
    // The very first start creates the browser's profile.
    await Promise.all([application(), blank()]);
    const painted = await bestOf(STARTS, application, blank);
    const kind = { unit: 'ms', aim: { ratio: 1.5 } } as const;
    return [
      { name: 'start to first painted content', ...painted, ...kind },
      { name: 'start to a composer that accepts typing', ...painted, value: Math.min(...readyAfter), ...kind },
    ];
  });
}

const MANY = 200;

/** Measures the time to the first painted content with a lot of stored data, compared with none. */
export function benchFullStart(): Promise<Measurement> {
  return inTemporaryFolder(async (dir) => {
    const [full, empty] = [path.join(dir, 'full'), path.join(dir, 'empty')];
    storeSkills(full, MANY);
    await storeTasks(full, MANY);
    const servers = getConnectorCatalog().map((entry) => [connectorServerId(entry), { url: 'https://mcp.invalid' }]);
    writeMcpServers(path.join(full, 'data/app-data'), Object.fromEntries(servers));
    const paint = (home: string) => withApplication(home, async ({ paintedAfter }) => paintedAfter);
    await Promise.all([paint(full), paint(empty)]);
    const times = await bestOf(
      STARTS,
      () => paint(full),
      () => paint(empty),
    );
    const name = `start with ${MANY} tasks, skills and every connector`;
    return { name, unit: 'ms', ...times, aim: { ratio: 1.05 }, note: 'baseline: with none' };
  });
}

/** If an image might be unused, the application searches all sessions for it, which must not delay the page. */
export function benchStartWithSessions(): Promise<Measurement> {
  return inTemporaryFolder(async (dir) => {
    const { dataDir, sessionStore, attachmentBlobStore } = await openStores(dir);
    storeChats(sessionStore, 10_000);
    const blobId = await attachmentBlobStore.put(Buffer.from('An image'), { mimeType: 'image/png' });
    fs.writeFileSync(attachmentBlobStore.metaPath(blobId), JSON.stringify({ mimeType: 'image/png', createdAt: 1 }));
    const message = { role: 'user' as const, content: 'Look', attachments: [{ path: 'image.png', blobId }] };
    await sessionStore.save({ ...sessionStore.create({ scope: 'chat' }), messages: [message] });
    const attachments = path.join(dataDir, 'attachments');
    const paint = () => withApplication(dir, async ({ paintedAfter }) => paintedAfter);
    await paint();
    const times = await bestOf(STARTS, paint, async () => {
      fs.renameSync(attachments, `${attachments}-away`);
      try {
        return await paint();
      } finally {
        fs.renameSync(`${attachments}-away`, attachments);
      }
    });
    const name = 'start with 10,000 sessions and a stored image';
    return { name, unit: 'ms', ...times, aim: { ratio: 1.05 }, note: 'baseline: without the image' };
  });
}

/** Checks the condition in every frame inside the page. Checks from outside would add their own pauses. */
const until = (condition: string) =>
  `(async () => { while (!(${condition})) await new Promise(requestAnimationFrame); })()`;

/** Returns the time when a composer accepts typing, which a key press then confirms. */
async function readyAt({ page }: Pick<Opened, 'page'>): Promise<number> {
  await page.evaluate(until('document.activeElement?.isContentEditable'));
  const time = await page.evaluate<number>('performance.timeOrigin + performance.now()');
  await page.keyboard.press('x');
  await page.evaluate(until(`document.activeElement.textContent.includes('x')`));
  return time;
}

/** Measures the time until typing works with a slow agent and a silent web API, compared with fast ones. */
export function benchSlowPeers(): Promise<Measurement> {
  return inTemporaryFolder(async (dir) => {
    const api = await startApi(dir, path.join(dir, 'home'));
    const untilTyped = (isSlow: boolean) => {
      api.setScript(isSlow ? { routes: { '*': { silent: 'wholly' } } } : {});
      const script = JSON.stringify(isSlow ? { methods: { initialize: { delayMs: 3000 } } } : {});
      const startedAt = wallClock();
      const type = async (opened: Opened) => (await readyAt(opened)) - startedAt;
      return withApplication(dir, type, { VEXEL_SCRIPT: script, VEXEL_TEST_NORVEX_API_URL: api.url });
    };
    try {
      const times = await bestOf(
        STARTS,
        () => untilTyped(true),
        () => untilTyped(false),
      );
      return { name: 'start to typing, with a slow agent and a silent API', unit: 'ms', ...times, aim: { ratio: 1.1 } };
    } finally {
      await api.stop();
    }
  });
}

/**
 * Measures a small operation from the page to the main process and back, compared with a request over the debugging
 * protocol. Also measures the memory of the main process, compared with that of an idle Node.js.
 */
export function benchIdle(): Promise<Measurement[]> {
  return withNewApplication(async ({ page, pid }) => {
    // Wait for the background work after startup.
    await delay(3000);
    const pings = await page.evaluate<number[]>(`(async () => {
      const times = [];
      for (let count = 0; count < ${PINGS}; count++) {
        const start = performance.now();
        await vexel.ping();
        times.push(performance.now() - start);
      }
      return times;
    })()`);
    const session = await page.context().newCDPSession(page);
    const questions: number[] = [];
    for (let count = 0; count < PINGS; count++) {
      const start = performance.now();
      await session.send('Runtime.evaluate', { expression: '1' });
      questions.push(performance.now() - start);
    }
    return [
      {
        name: 'round trip of a small operation, median',
        unit: 'ms',
        value: median(pings),
        base: median(questions),
        aim: { value: 2 },
      },
      { name: 'memory of the idle main process', unit: 'MB', value: residentMemory(pid), base: await bareNodeMemory() },
    ];
  });
}
