// The agent may be stopped at any moment by a restart or on exit. That isn't an error, so nothing should be logged.
import { expect, it, vi } from 'vitest';
import { markAppQuitting } from '@/main/core/quitting';
import { EXT_AUTH_STATUS_METHOD, EXT_PROBE_MCP_SERVER_METHOD } from '@/shared/acp/vendor';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import { useScriptedMain } from '@/test/support/scriptedMain';

const { dir, start, received } = useScriptedMain();
const never = { never: true };
const QUESTIONS = ['session/new', EXT_AUTH_STATUS_METHOD, EXT_PROBE_MCP_SERVER_METHOD];

it.each<[string, string[], () => Script]>([
  ['while it starts', [''], () => ({ startGate: gateIn(dir()).file })],
  [
    'before it has answered',
    QUESTIONS,
    () => ({ methods: Object.fromEntries(QUESTIONS.map((name) => [name, never])) }),
  ],
])('logs no error if the agent is stopped %s', async (_, reached, script) => {
  const main = await start(script());
  const logged = (['warn', 'error'] as const).map((level) => vi.spyOn(console, level));
  const answers = Promise.allSettled([
    main.root.capabilityReader.read(dir()),
    main.ask('getAuthStatus'),
    main.ask('probeMcpServer', { serverId: 'files', server: { command: 'files' } }),
  ]);
  await expect.poll(() => received(...reached)).toHaveLength(reached.length);
  // Otherwise, a new agent would be asked for the status.
  markAppQuitting();
  await main.root.acpHandler.dispose();
  await answers;
  expect(logged.flatMap(({ mock }) => mock.calls)).toEqual([]);
});
