// Measures how long it takes until MCP servers are shown as "Connected", compared with the agent probing them on its
// own.
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { EXT_PROBE_MCP_SERVER_METHOD } from '@/shared/acp/vendor';
import { REFERENCE_SERVER } from '@/test/doubles/mcp/facts';
import { openMcpSection, typeReferenceServer, writeMcpServers } from '@/test/e2e/mcpSection';
import { type Ask, withBareAgent } from './bareAgent';
import { installFrames, observe } from './frames';
import { bestOf, inTemporaryFolder, type Measurement, timed } from './measurement';
import { withNewApplication } from './windows';

const SERVERS = 10;
/** The duration of the background work after startup. */
const SETTLE_MS = 1500;

/** Measures the time from the click on the button to the end of the first frame with this many connected cards. */
async function timeUntilConnected(page: Page, name: string, cards: number): Promise<number> {
  // Otherwise work left over from startup would compete with the measured work.
  await delay(SETTLE_MS);
  await installFrames(page);
  // `observe` returns once the script is running, so its click listener is in place before the
  // click below. The listener captures the event and takes its own timestamp, so the time the
  // application spends handling the click is included. Only exactly `cards` connected cards end
  // the wait.
  const connected = await observe<number>(
    page,
    `
    const start = epochOf(await new Promise((resolve) => addEventListener('click', resolve, true)));
    let end;
    await frames(
      () => document.querySelectorAll('[aria-label^="Connected. "]').length,
      (count, now) => count === ${cards} && (end = now),
    );
    return end - start;
  `,
  );
  await page.getByRole('button', { name, exact: true }).click();
  return connected();
}

/**
 * Each probe starts after the response to the one before. Success needs an `error` that is null; a
 * result without that field also throws.
 */
async function probeBare(ask: Ask, count: number): Promise<void> {
  for (let index = 0; index < count; index++) {
    const params = { server: REFERENCE_SERVER, serverName: `server-${index}`, skipAuth: true };
    const { error } = await ask(EXT_PROBE_MCP_SERVER_METHOD, params);
    if (error !== null) throw new Error(`The probe failed: ${String(error)}`);
  }
}

/**
 * The section is open and the form filled in before the time starts. The baseline's timer
 * surrounds `withBareAgent`, so it includes starting, initialising and ending the agent. Each run
 * has a new application, so no server is left from the run before.
 */
export async function benchAddingServer(): Promise<Measurement> {
  const best = await bestOf(
    3,
    () =>
      withNewApplication(async ({ page }) => {
        await openMcpSection(page);
        await typeReferenceServer(page, 'everything');
        return timeUntilConnected(page, 'Add server', 1);
      }),
    () => inTemporaryFolder((home) => timed(() => withBareAgent(home, (ask) => probeBare(ask, 1)))),
  );
  return {
    name: 'from "Add server" to "Connected"',
    unit: 'ms',
    ...best,
    aim: { ratio: 1.5 },
    note: 'baseline: starting the agent and probing the server',
  };
}

/**
 * Here the baseline's timer is inside `withBareAgent`, so starting the agent doesn't count, unlike
 * in `benchAddingServer`. If ten successive probes take 2,000 ms, the application may take 2,400
 * ms.
 */
export async function benchListingServers(): Promise<Measurement> {
  const servers = Array.from({ length: SERVERS }, (_, index) => [`server-${index}`, REFERENCE_SERVER]);
  const best = await bestOf(
    2,
    () =>
      withNewApplication(async ({ page, dataDir }) => {
        // The servers are written before the settings open, so the click on "MCP Servers" is the
        // first to list them.
        writeMcpServers(dataDir, Object.fromEntries(servers));
        await page.getByRole('button', { name: 'Open settings' }).click();
        return timeUntilConnected(page, 'MCP Servers', SERVERS);
      }),
    () => inTemporaryFolder((home) => withBareAgent(home, (ask) => timed(() => probeBare(ask, SERVERS)))),
  );
  return {
    name: `from opening ${SERVERS} MCP servers to the last "Connected"`,
    unit: 'ms',
    ...best,
    aim: { ratio: 1.2 },
    note: 'baseline: the probes, one by one',
  };
}
