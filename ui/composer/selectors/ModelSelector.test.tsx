import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ModelInfo, ModelThinking } from '@/shared/types/capabilities';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { searchModels, type ModelSelectorProps } from './modelOptions';
import { ModelSelector } from './ModelSelector';

const feature = vi.hoisted(() => ({ isOn: true }));
vi.mock('@/ui/foundation/useDevFeature', () => ({ useDevFeature: () => feature.isOn }));

const model = (name: string, availability: ModelThinking['availability'], ...levels: string[]): ModelInfo => ({
  modelId: `maker/${name.toLowerCase()}`,
  name,
  thinking: { availability, levels, currentValue: levels[0], ...(name === 'Auto' && { virtual: 'auto' }) },
});
const models = [
  model('Auto', 'routed'),
  model('Heron', 'multiple', 'low', 'high'),
  model('Wren', 'multiple', 'off', 'max'),
  model('Single', 'multiple', 'low'),
  model('Fixed', 'fixed', 'high'),
  model('Plain', 'unsupported'),
  model('Relay', 'routed'),
];

let calls: ReturnType<typeof stubBridge>;
beforeEach(() => {
  feature.isOn = true;
  calls = stubBridge();
  Element.prototype.scrollIntoView = () => {};
  const { applyEvent } = useSessionConfigStore.getState();
  applyEvent({ type: 'globalCapabilities', models });
  applyEvent({ type: 'sessionCapabilities', sessionId: 's', models, modelThinkingSupported: true });
  useSessionConfigStore.setState({ modelThinkingSupported: true });
});
afterEach(cleanup);

const press = (key: string, more = {}) => fireEvent.keyDown(document.activeElement!, { key, ...more });
const type = (value: string) => fireEvent.change(screen.getByLabelText('Search models'), { target: { value } });
const focusReaches = (text: string) => expect.poll(() => document.activeElement?.textContent).toContain(text);
const rows = () => screen.queryAllByRole('menuitem').map((row) => row.textContent);

function open(props: Partial<ModelSelectorProps> = {}) {
  const chosen: string[][] = [];
  const note = (...args: string[]) => void chosen.push(args);
  render(
    <ModelSelector scope="code" sessionId="s" value="maker/heron" onChange={note} onThinkingChange={note} {...props} />,
  );
  const trigger = screen.getByRole('button');
  fireEvent.keyDown(trigger, { key: 'Enter' });
  return { chosen, trigger };
}

it('ranks whole matches first, then matches at the start, and otherwise keeps the order', () => {
  const catalog = [
    { modelId: 'x/1', name: 'The Acme' },
    { modelId: 'x/2', name: 'Acme Two' },
    { modelId: 'acme/3', name: 'Three' },
    { modelId: 'x/4', name: 'Four' },
    { modelId: 'x/5', name: 'acme' },
  ];
  expect(searchModels(catalog, 'ACME').map(({ modelId }) => modelId)).toEqual(['acme/3', 'x/5', 'x/2', 'x/1']);
});

it('shows how each model thinks, and requests the current levels from the agent', () => {
  const { trigger } = open({ modelTurnPair: { modelId: 'maker/heron', thinkingLevel: null } });
  expect(trigger.title).toBe('Model: Heron · Low');
  expect(rows()).toEqual([
    'AutoVaries by model.',
    'HeronLowEdit',
    'WrenOffEdit',
    'SingleLow',
    'FixedHighEdit',
    'Plain-Edit',
    'RelayVaries by model.Edit',
  ]);
  expect(calls).toEqual([['readModelThinking', 's']]);
});

it('requests the levels of a session that a reloaded page knows nothing about', () => {
  open({ sessionId: 'unheard' });
  expect([rows()[1], calls]).toEqual(['Heron', [['readModelThinking', 'unheard']]]);
});

it('chooses the best match with Enter, unless Enter ends a composition or nothing matches', () => {
  const { chosen } = open();
  type('nothing');
  screen.getByText('No models found.');
  press('Enter');
  type('re');
  press('Enter', { isComposing: true });
  expect(chosen).toEqual([]);
  press('Enter');
  expect([chosen, rows()]).toEqual([[['maker/relay']], []]);
});

it('chooses a model by opening its levels, goes back one step with Escape, and reports a level', async () => {
  const { chosen, trigger } = open();
  press('ArrowDown');
  press('ArrowDown');
  press('ArrowRight');
  expect(chosen).toEqual([['maker/wren']]);
  await expect.poll(() => document.activeElement).toBe(screen.getByRole('menuitemradio', { name: 'Off' }));
  press('Escape');
  expect(document.activeElement).toBe(screen.getByLabelText('Edit Thinking level for Wren'));
  expect(screen.queryAllByRole('menuitemradio')).toEqual([]);
  press('Enter');
  fireEvent.click(screen.getByRole('menuitemradio', { name: 'Max' }));
  expect([chosen.at(-1), rows()]).toEqual([['maker/wren', 'max'], []]);
  await expect.poll(() => document.activeElement).toBe(trigger);
});

it.each([
  { name: 'the current level', props: {}, focus: 'Low', level: 'Low', staysOpen: false },
  { name: 'a fixed level', props: { value: 'maker/fixed' }, focus: 'High', level: 'High', staysOpen: true },
  {
    name: 'a level for a new session',
    props: { sessionId: undefined },
    focus: 'A higher',
    level: 'High',
    staysOpen: true,
  },
  { name: "a level from an owner's list", props: { models }, focus: 'A higher', level: 'High', staysOpen: true },
])('does not report $name', async ({ props, focus, level, staysOpen }) => {
  const { chosen } = open(props);
  press('ArrowRight');
  await focusReaches(focus);
  fireEvent.click(screen.getByRole('menuitemradio', { name: level }));
  expect([chosen, rows().length > 0]).toEqual([[], staysOpen]);
  expect(calls).toHaveLength(focus === 'A higher' ? 0 : 1);
});

it('asks its owner to close it when it is disabled or replaced by the plain menu', () => {
  const onOpenChange = vi.fn();
  const selector = (disabled: boolean) => (
    <ModelSelector scope="chat" value="maker/heron" open onOpenChange={onOpenChange} disabled={disabled} />
  );
  const { rerender } = render(selector(false));
  feature.isOn = false;
  rerender(selector(false));
  expect([onOpenChange.mock.calls, rows()[0]]).toEqual([[[false]], 'Heron']);
  rerender(selector(true));
  expect([onOpenChange.mock.calls, rows()]).toEqual([[[false], [false]], []]);
});
