import { beforeEach, expect, it, vi } from 'vitest';

/** Loads the module as after a reload. */
async function open(stored: unknown) {
  localStorage.setItem('vexel-file-preferences', typeof stored === 'string' ? stored : JSON.stringify(stored));
  vi.resetModules();
  const {
    selectRendererForFile,
    selectWrapForFile,
    useFilePreferencesStore: store,
  } = await import('./filePreferences');
  return {
    store,
    renderer: (path: string, mimeType: string | null) =>
      selectRendererForFile(store.getState().rendererPreferences, 's', path, mimeType),
    wrap: (path: string) => selectWrapForFile(store.getState().wrapPreferences, 's', path, false),
  };
}

beforeEach(() => localStorage.clear());

it('remembers the choices for each file of each session, even if one cannot be used now', async () => {
  const first = await open({ renderer: { 's:logo': 'code' }, wrap: {} });
  first.store.getState().setRendererPreference('other', 'b.svg', 'code');
  first.store.getState().setWrapPreference('s', 'b.ts', true);
  const again = await open(localStorage.getItem('vexel-file-preferences'));
  expect([again.renderer('logo', 'image/svg+xml'), again.renderer('b.svg', null)]).toEqual(['code', 'image']);
  expect([again.wrap('b.ts'), again.wrap('logo')]).toEqual([true, false]);
  // The file is now a photo. The choice is kept for later.
  expect(again.renderer('logo', 'image/png')).toBe('image');
});

it.each([
  ['incomplete JSON', '{'],
  ['an array', '[]'],
  ['an object of the wrong types', { renderer: [1], wrap: 'x' }],
  ['an object with invalid values', { renderer: { 's:a.svg': 'hologram' }, wrap: { 's:a.svg': 'yes' } }],
])('uses the defaults if %s was stored', async (_what, stored) => {
  const { renderer, wrap } = await open(stored);
  expect([renderer('a.svg', null), wrap('a.svg')]).toEqual(['image', false]);
});

it('keeps the valid part of damaged preferences', async () => {
  const { renderer, wrap } = await open({ renderer: 7, wrap: { 's:a.svg': true, 's:b': 1 } });
  expect([renderer('a.svg', null), wrap('a.svg'), wrap('b')]).toEqual(['image', true, false]);
});
