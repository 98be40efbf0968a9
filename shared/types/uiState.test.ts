import { describe, expect, it } from 'vitest';
import { mergeSidebarUiState, parseUiStateValue, uiStateSchema } from './uiState';

const EMPTY = {
  agentTabs: {},
  codeAutoModelTooltipDismissed: false,
  codeWorkPanelTabs: {},
  chatWorkPanelTabs: {},
  memoryNoticeShown: false,
  sidebar: { collapsedSections: {} },
};

describe('the UI-state record', () => {
  it.each([[{}], [null], ['broken'], [{ sidebar: 7, chatWorkPanelTabs: { s: { instances: 'none' } }, another: 1 }]])(
    'reads %j as its defaults',
    (stored) => expect(uiStateSchema.parse(stored)).toEqual(EMPTY),
  );

  it('keeps valid keys and tabs next to invalid ones, and only the known fields of a tab', () => {
    const tabs = {
      instances: [
        { id: 't0', kind: 'of a newer version' },
        { id: 't1', kind: 'file', path: 'a.ts', preview: true },
      ],
      activeTabId: 't1',
      filesPinned: true,
    };
    expect(uiStateSchema.parse({ memoryNoticeShown: 'yes', codeWorkPanelTabs: { s1: tabs } })).toEqual({
      ...EMPTY,
      codeWorkPanelTabs: {
        s1: { instances: [{ id: 't1', kind: 'file', path: 'a.ts' }], activeTabId: 't1', filesPinned: true },
      },
    });
  });

  it('rejects an invalid value on writing, and merges the sidebar by section', () => {
    expect(() => parseUiStateValue('memoryNoticeShown', 'yes')).toThrow();
    const written = parseUiStateValue('sidebar', { collapsedSections: { 'code:a': false, 'code:c': true } });
    expect(mergeSidebarUiState({ collapsedSections: { 'code:a': true, 'code:b': true } }, written)).toEqual({
      collapsedSections: { 'code:a': false, 'code:b': true, 'code:c': true },
    });
  });
});
