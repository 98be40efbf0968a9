// Checks how the auto-memory preference reaches the agent of a chat, with the complete main process.
import { describe, expect, it, vi } from 'vitest';
import {
  EXT_LIST_RESOURCES_METHOD as RESOURCES,
  EXT_MEMORY_STATUS_METHOD as STATUS,
  EXT_SET_MEMORY_ENABLED_METHOD as SWITCH,
} from '@/shared/acp/vendor';
import { MEMORY_RESOURCE_ID } from '@/shared/constants/app';
import { ORGANIZATIONS } from '@/test/doubles/harness/accountFile';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import { useScriptedMain } from '@/test/support/scriptedMain';

vi.mock('@/shared/constants/build', async (original) => ({ ...(await original()), NORVEX_ORG_ID: 'org_harbor' }));

const { dir, start, received } = useScriptedMain();
type Methods = NonNullable<Script['methods']>;

const PROMPT = 'session/prompt';
const FAILS = { error: { code: -32603, message: 'Not today' } };
const resource = (fields: object): Methods => ({
  [RESOURCES]: { result: { resources: [{ id: MEMORY_RESOURCE_ID, enabled: true, ...fields }] } },
});
const status = (fields: object): Methods => ({
  [STATUS]: { result: { featureEnabled: true, sessionOverride: null, sessionActive: false, stores: [], ...fields } },
});

async function startWith(defaultAutoMemory: boolean | undefined, script: Script = {}) {
  const main = await start(script);
  await main.ask('updateConfig', { preferences: { chat: { defaultAutoMemory } } });
  return main;
}

/**
 * Returns what the agent has received, in order: the new value for each change of auto-memory, and "prompt" for each
 * prompt.
 */
const sequence = () =>
  received(SWITCH, PROMPT).map(({ method, params }) => (method === SWITCH ? params!.enabled : 'prompt'));

it.each<[string, boolean | undefined, Methods, boolean[]]>([
  ['the default is on', undefined, status({}), [true]],
  ['it is already on', true, {}, []],
  ['the organization forces it on', false, resource({ orgPolicy: 'FORCE_ON' }), []],
  ['the resource is off', undefined, { ...resource({ enabled: false }), ...status({}) }, []],
  ['the feature is off', true, status({ featureEnabled: false }), []],
  ['the chat has its own setting', true, status({ sessionOverride: false }), []],
  ['the resources cannot be read', false, { [RESOURCES]: FAILS }, [false]],
])('sends the preference before the prompt only if necessary: %s', async (_name, preference, methods, switches) => {
  const main = await startWith(preference, { methods });
  await main.send('Hello');
  expect(sequence()).toEqual([...switches, 'prompt']);
  expect(main.events.filter(({ type }) => type === 'notify')).toEqual([]);
});

it('sends the preference before the first prompt, and again after a restart of the agent', async () => {
  const main = await startWith(false);
  await main.send('one');
  await main.send('two');
  await main.root.acpHandler.restartGate.restart();
  await main.send('three');
  expect(sequence()).toEqual([false, 'prompt', 'prompt', false, 'prompt']);
});

it('tells the page which resources the agent offers, even if no agent was running', async () => {
  const main = await start();
  expect(await main.root.acpHandler.listResources()).toEqual({ supported: false, resources: [] });
  expect(main.root.acpHandler.getProvider()).toBeNull();
  expect(await main.ask('listResources')).toMatchObject({ supported: true, resources: [{ id: MEMORY_RESOURCE_ID }] });
});

it('sends the prompt if the agent is slow to list its resources, and the preference afterwards', async () => {
  const gate = gateIn(dir());
  const main = await startWith(false, { methods: { [RESOURCES]: { gate: gate.file } } });
  expect(await main.send('Hello')).toBe('delivered');
  gate.open();
  await expect.poll(sequence).toEqual(['prompt', false]);
});

it.each([
  [true, 1],
  [undefined, 0],
])('with the preference %s, reports %i times that the agent refused the change', async (preference, count) => {
  const main = await startWith(preference, { methods: { ...status({}), [SWITCH]: FAILS } });
  expect(await main.send('Hello')).toBe('delivered');
  expect(main.events.filter(({ type }) => type === 'notify')).toHaveLength(count);
});

describe('the pilot of auto-memory', () => {
  const [VENDOR, OTHER] = ORGANIZATIONS;
  const offByDefault = { ...resource({ enabled: false, defaultEnabled: false }), ...status({ featureEnabled: false }) };

  async function signedInTo(orgId: string, preference: boolean | undefined, methods: Methods) {
    const main = await startWith(preference, { sso: 'organizations', methods });
    const { requestId } = await main.ask('ssoBegin');
    await main.ask('ssoAwait', requestId);
    await main.ask('ssoSelectOrg', requestId, orgId);
    return main;
  }

  it.each([
    [VENDOR.id, true, [true]],
    [VENDOR.id, undefined, []],
    [OTHER.id, true, []],
  ])('in %s with the preference %s, sends the changes %j', async (orgId, preference, switches) => {
    const main = await signedInTo(orgId, preference, offByDefault);
    // Load the organization first. On a busy machine, it could otherwise still be unknown when the prompt is sent.
    await main.ask('getCurrentOrganization');
    await main.send('Hello');
    expect(sequence()).toEqual([...switches, 'prompt']);
  });

  it('changes nothing once the chat has begun without auto-memory', async () => {
    const gate = gateIn(dir());
    const methods = { ...offByDefault, [STATUS]: { ...offByDefault[STATUS], gate: gate.file } };
    const main = await signedInTo(VENDOR.id, true, methods);
    await main.ask('getCurrentOrganization');
    await main.send('one');
    gate.open();
    await main.send('two');
    expect(sequence()).toEqual(['prompt', 'prompt']);
  });
});
