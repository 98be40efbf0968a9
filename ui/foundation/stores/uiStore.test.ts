import { beforeEach, expect, it, vi } from 'vitest';

const isDark = () => document.documentElement.classList.contains('dark');

/** Simulates a page load, because the store reads the stored theme and the system's appearance when it is created. */
async function openPage({
  stored,
  system,
  search = '',
}: {
  stored?: string;
  system: 'light' | 'dark';
  search?: string;
}) {
  vi.resetModules();
  localStorage.clear();
  if (stored) localStorage.setItem('vexel-theme', stored);
  history.replaceState(null, '', `/${search}`);
  vi.stubGlobal('matchMedia', () => ({ matches: system === 'dark' }));
  return (await import('./uiStore')).useUiStore;
}

beforeEach(() => vi.unstubAllGlobals());

it.each([
  [undefined, 'light', 'system', 'light'],
  ['blue', 'dark', 'system', 'dark'],
  ['light', 'dark', 'light', 'light'],
  ['dark', 'light', 'dark', 'dark'],
] as const)('starts with %j stored on a %s system', async (stored, system, preference, resolved) => {
  const store = await openPage({ stored, system });
  expect(store.getState()).toMatchObject({
    themePreference: preference,
    resolvedTheme: resolved,
    systemAppearance: system,
  });
  expect(isDark()).toBe(resolved === 'dark');
});

it('follows the system until the user chooses', async () => {
  const store = await openPage({ system: 'light' });
  store.getState().setSystemAppearance('dark');
  expect(isDark()).toBe(true);
  store.getState().toggleTheme();
  expect([store.getState().themePreference, localStorage.getItem('vexel-theme'), isDark()]).toEqual([
    'light',
    'light',
    false,
  ]);
  store.getState().setTheme('dark');
  store.getState().setSystemAppearance('light');
  expect(store.getState()).toMatchObject({ systemAppearance: 'light', resolvedTheme: 'dark' });
  expect(isDark()).toBe(true);
});

it.each([
  ['', 'chat'],
  ['?e2e=1', 'design'],
])('with the address %j, switching to design mode shows %s', async (search, mode) => {
  const store = await openPage({ system: 'dark', search });
  store.getState().setActiveAppMode('design');
  expect(store.getState().activeAppMode).toBe(mode);
});

it('discards a report draft when its dialog closes', async () => {
  const store = await openPage({ system: 'dark' });
  store.getState().openBugReport();
  expect(store.getState().bugReportPrefill).toEqual({ message: '', reportType: 'feedback' });
  store.getState().setBugReportOpen(false);
  expect(store.getState().bugReportPrefill).toBeUndefined();
});
