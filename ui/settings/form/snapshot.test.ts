// Whether each setting of the form is stored where it is read.
import { expect, it } from 'vitest';
import { cloneDefaultConfig } from '@/shared/types/config';
import { buildSavePatch, buildSnapshot, type SettingsSnapshot } from './snapshot';

const keys = Object.keys(buildSnapshot()) as (keyof SettingsSnapshot)[];

it.each(keys)('stores a new value of %s, and nothing else', (key) => {
  const fresh = cloneDefaultConfig();
  const initial = buildSnapshot(fresh);
  // The form stores any value as it is, so the same one fits every setting.
  const edited = { ...initial, [key]: { workspaceId: 'new' } };
  const patch = buildSavePatch({ fresh, initial, fields: edited });
  expect(buildSnapshot({ ...fresh, ...patch } as typeof fresh)).toEqual(edited);
});
