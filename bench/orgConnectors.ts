// Measures how long the list of an organization's connectors takes over a slow network, compared with fetching one of
// the two lists that it is made from.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { ORGANIZATIONS } from '@/test/doubles/harness/accountFile';
import { startApi } from '@/test/doubles/api/start';
import { bestOf, inTemporaryFolder, type Measurement, timed } from './measurement';
import { withApplication } from './windows';

const CONNECTORS = 250;
const DELAY_MS = 50;

/**
 * Each request needs the cursor from the page before, so the delays add up. An empty cursor ends
 * the loop. With 100 entries to a page, a list of 250 takes three requests, so at least 150 ms of
 * delay.
 */
async function readPages(apiOrigin: string, apiKey: string): Promise<void> {
  const list = `${apiOrigin}/vandrel/v1beta/organizations/${ORGANIZATIONS[0].id}/mcp-gateway-admin/connections`;
  for (let cursor = '0'; cursor;) {
    const headers = { 'X-API-Key': apiKey };
    const page = await fetch(`${list}?page.limit=100&page.cursor=${cursor}`, { headers });
    cursor = ((await page.json()) as { nextPageCursor: string }).nextPageCursor;
  }
}

/**
 * The API starts first because the application receives its address through the environment.
 */
export function benchOrgConnectors(): Promise<Measurement> {
  return inTemporaryFolder(async (dir) => {
    const api = await startApi(dir, path.join(dir, 'home'));
    api.setScript({ connectors: CONNECTORS, routes: { '*': { delayMs: DELAY_MS } } });
    try {
      return await withApplication(
        dir,
        async ({ page, home }) => {
          // This must come before the file is read, because the baseline needs the key that is
          // stored there.
          await page.evaluate('vexel.authenticate()');
          const config = readFileSync(path.join(home, '.config/vexel/config.json'), 'utf8');
          const { apiKey } = JSON.parse(config) as { apiKey: string };
          // The page takes the time itself, so the round trip between this process and the page
          // isn't included. The count check keeps an incomplete list from passing as a fast one.
          const list = () =>
            page.evaluate<number>(`(async () => {
              const start = performance.now();
              const { data } = await vexel.getOrgConnectors();
              if (data.connectors.length !== ${CONNECTORS}) throw new Error('Some are missing');
              return performance.now() - start;
            })()`);
          // Ignore the first request, because it also has to load the organization.
          await list();
          // With a baseline of 200 ms, the limit is 260 ms. Fetching two such lists one after the
          // other would take about 400 ms and exceed it.
          const times = await bestOf(8, list, () => timed(() => readPages(api.url, apiKey)));
          const note = 'baseline: the pages of one of its two lists';
          return {
            name: `${CONNECTORS} connectors of an organization`,
            unit: 'ms',
            ...times,
            aim: { ratio: 1.3 },
            note,
          };
        },
        { VEXEL_TEST_NORVEX_API_URL: api.url },
      );
    } finally {
      await api.stop();
    }
  });
}
