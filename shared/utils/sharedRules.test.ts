// Tests small rules that both sides must apply in the same way.
import { expect, it } from 'vitest';
import {
  remoteWorkspaceBindingSchema,
  resolveNotificationSettings,
  resolveUpdateSettings,
} from '@/shared/constants/preferences';
import { isCompactSupported, isModelThinkingSupported, isSteeringSupported } from '@/shared/acp/capabilities';
import { orderProjectsDefaultFirst, projectLabel, projectOrderKey } from './projects';
import { deriveSessionTitle } from './sessions';

it.each([
  [undefined, { autoDownload: true, channel: 'latest' }],
  [{ updates: { autoDownload: false, channel: 'nightly' } }, { autoDownload: false, channel: 'latest' }],
  [{ updates: { channel: 'canary' } }, { autoDownload: true, channel: 'canary' }],
])('resolves the update settings of %j', (config, expected) => expect(resolveUpdateSettings(config)).toEqual(expected));

it('prefers each stored notification setting to its default', () => {
  const switches = Object.entries(resolveNotificationSettings({ notifications: { onError: false } }));
  expect(switches).toHaveLength(6);
  expect(switches.filter(([, on]) => !on)).toEqual([['onError', false]]);
});

it('trims a workspace id, and rejects an empty one', () => {
  expect(remoteWorkspaceBindingSchema.parse({ workspaceId: ' w1 ' })).toEqual({ workspaceId: 'w1' });
  expect(remoteWorkspaceBindingSchema.safeParse({ workspaceId: '  ' }).success).toBe(false);
});

it.each([
  [{ steering: true, compact: 'true', modelThinking: 1 }, [true, false, true]],
  [{ steering: 1, compact: true, modelThinking: true }, [false, true, false]],
  [Object.assign([], { steering: true, compact: true }), [false, false, false]],
  [null, [false, false, false]],
])('reads the capabilities in %j', (vexel, expected) => {
  const capabilities = { _meta: { vexel } };
  expect([isSteeringSupported, isCompactSupported, isModelThinkingSupported].map((is) => is(capabilities))).toEqual(
    expected,
  );
});

it.each([
  [' \n\n ', 'New session'],
  ['x'.repeat(80), 'x'.repeat(80)],
  ['x'.repeat(81), `${'x'.repeat(80)}…`],
  [`${'x'.repeat(78)}👩‍👧 and more`, `${'x'.repeat(78)}…`],
  ['\n  Fix the import \r\nand more', 'Fix the import'],
  ['What is ⟦Image 1⟧?', 'What is Image #1?'],
])('derives a session title from %j', (text, title) => expect(deriveSessionTitle(text)).toBe(title));

it('names and orders projects', () => {
  const projects = [
    { id: 'a', name: 'A' },
    { id: 'b', name: 'B', isDefault: true as const },
    { id: 'c', name: 'C' },
  ];
  expect([projectLabel('b', projects), projectLabel('api-v2', projects)]).toEqual(['B', 'Api V2']);
  expect(orderProjectsDefaultFirst(projects).map(({ id }) => id)).toEqual(['b', 'a', 'c']);
  expect([projectOrderKey(projects), projectOrderKey(projects.slice(0, 1))]).toEqual(['b,a,c|b', 'a|']);
});
