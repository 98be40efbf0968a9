import { beforeEach, expect, it, vi } from 'vitest';
import type { UiState } from '@/shared/types/uiState';
import { stubBridge } from '../session/testing/testSession';

let calls: ReturnType<typeof stubBridge>;
const tab = { id: 'subagent:x', kind: 'subagent', sessionFile: '/x.jsonl' } as const;

/** Simulates a page that has just loaded. */
async function load(getUiState: () => Partial<UiState>) {
  vi.resetModules();
  calls = stubBridge({ getUiState });
  const stores = await import('./workPanelStores');
  const { useAgentTabStore } = await import('./agentTabStore');
  await stores.hydrateWorkPanelTabs();
  return { ...stores, agents: useAgentTabStore.getState() };
}
beforeEach(() => vi.restoreAllMocks());

it('restores tabs of subagents with a readable transcript, even from where earlier versions stored them', async () => {
  const { agents, useCodeWorkPanelStore, pruneDeadWorkPanelSessions } = await load(() => ({
    codeWorkPanelTabs: { s: { activeTabId: 'subagent:x', instances: [tab], seeded: true } },
    agentTabs: { s: { activeTabId: '', instances: [] }, t: { activeTabId: 'gone', instances: [tab] } },
  }));
  const restored = { ...tab, subagentId: 'x', subagentTitle: 'Subagent' };
  expect(agents.getTabs('s')).toEqual({ instances: [restored], activeTabId: 'subagent:x' });
  expect(agents.getTabs('t').activeTabId).toBe('');
  expect(useCodeWorkPanelStore.getState().getTabs('s').instances).toEqual([]);

  agents.openSubagentTab('s', { id: 'x', title: 'Review' });
  agents.openSubagentTab('s', { id: 'live', title: 'Runs', parentSessionId: 's' });
  agents.setActiveTab('s', 'nothing');
  expect(agents.getTabs('s').activeTabId).toBe('subagent:live');
  const written = () => calls.findLast(([name, key]) => name === 'setUiState' && key === 'agentTabs')?.[2];
  const review = { ...restored, subagentTitle: 'Review' };
  await expect.poll(written).toMatchObject({ s: { activeTabId: '', instances: [review] } });
  pruneDeadWorkPanelSessions(new Set(['s', 't']));
  await expect.poll(written).toEqual({});
});

it('continues without stored tabs if they cannot be read', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { useChatWorkPanelStore } = await load(() => {
    throw new Error('No disk');
  });
  expect(log.mock.calls[0]?.[0]).toBe('[workPanelSurfaces] work tab hydration failed');
  useChatWorkPanelStore.getState().openFileTab('s', 'a', 'pinned');
  await expect.poll(() => calls.at(-1)?.slice(0, 2)).toEqual(['setUiState', 'chatWorkPanelTabs']);
});
