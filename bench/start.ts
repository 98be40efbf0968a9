// How long the user looks at an empty screen, and what the application costs while nothing happens.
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

/** From the start of the process, in a home that is in use, against the same browser with a blank page. */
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
    // The very first start makes the browser's profile.
    await Promise.all([application(), blank()]);
    const painted = await bestOf(STARTS, application, blank);
    const kind = { unit: 'ms', aim: { ratio: 1.5 } } as const;
    return [
      { name: 'start to first painted content', ...painted, ...kind },
      { name: 'start to a composer that takes keys', ...painted, value: Math.min(...readyAfter), ...kind },
    ];
  });
}

const MANY = 200;

/** To the first painted content over much that was stored, against the same over nothing. */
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
    const name = `the same with ${MANY} tasks and skills and every connector`;
    return { name, unit: 'ms', ...times, aim: { ratio: 1.05 }, note: 'bare: with none' };
  });
}

/** An image that may have to go makes the application look through all sessions, which must not hold up the page. */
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
    const name = 'the same with 10,000 sessions and a stored image';
    return { name, unit: 'ms', ...times, aim: { ratio: 1.05 }, note: 'bare: without the image' };
  });
}

/** Asked at every frame inside the page: from outside, the pauses between the questions would be measured too. */
const until = (condition: string) =>
  `(async () => { while (!(${condition})) await new Promise(requestAnimationFrame); })()`;

/** When a composer takes keys, and a key proves it. */
async function readyAt({ page }: Pick<Opened, 'page'>): Promise<number> {
  await page.evaluate(until('document.activeElement?.isContentEditable'));
  const time = await page.evaluate<number>('performance.timeOrigin + performance.now()');
  await page.keyboard.press('x');
  await page.evaluate(until(`document.activeElement.textContent.includes('x')`));
  return time;
}

/** To a composer that takes keys while the agent is slow and the web API silent, against both answering at once. */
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

/** A small operation from the page to the main process and back, against one question of the debugging protocol. */
export function benchIdle(): Promise<Measurement[]> {
  return withNewApplication(async ({ page, pid }) => {
    // What a start leaves to be done.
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
