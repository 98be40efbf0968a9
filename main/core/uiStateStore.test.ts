import fs from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { UiStateStore } from './uiStateStore';

const dir = useTempDir();
const defaults = {
  agentTabs: {},
  codeAutoModelTooltipDismissed: false,
  codeWorkPanelTabs: {},
  chatWorkPanelTabs: {},
  memoryNoticeShown: false,
  sidebar: { collapsedSections: {} },
};

it('reads any file content without failing, and keeps unknown keys', () => {
  const file = path.join(dir(), 'new', 'ui-state.json');
  expect(new UiStateStore(file).getState()).toEqual(defaults);
  new UiStateStore(file).setState('future', [1]);
  const store = new UiStateStore(file);
  store.setState('codeWorkPanelTabs', { s1: 'hologram' });
  store.setState('memoryNoticeShown', true);
  expect(new UiStateStore(file).getState()).toEqual({ ...defaults, memoryNoticeShown: true });
  expect(JSON.parse(fs.readFileSync(file, 'utf8'))).toHaveProperty('future', [1]);
  fs.writeFileSync(file, '[1]');
  expect(new UiStateStore(file).getState()).toEqual(defaults);
});

it('is unchanged after a failed write', () => {
  const file = path.join(dir(), 'ui-state.json');
  const store = new UiStateStore(file);
  store.setState('memoryNoticeShown', true);
  fs.rmSync(file);
  fs.mkdirSync(path.join(file, 'child'), { recursive: true });
  expect(() => store.setState('memoryNoticeShown', false)).toThrow('could not be saved');
  expect(store.getState().memoryNoticeShown).toBe(true);
  expect(fs.readdirSync(dir())).toEqual(['ui-state.json']);
});
