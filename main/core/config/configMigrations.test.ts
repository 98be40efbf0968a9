/*
 * Runs the config migration and the agent-file repair on real files in a temporary folder, then
 * checks what is left on disk. The migration cases share one path, so each write replaces the
 * previous result. The repair runs twice with one fixed time, which forces both backups to compete
 * for the same name.
 */
import fs from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { AUTO_MODEL_REF, DEEPSEEK_MODEL_REF, MULTI_MODEL_ID } from '@/shared/constants/models';
import { useTempDir } from '@/test/support/tempDir';
import { migrateConfigSync } from './configMigrations';
import { repairInvalidHarnessConfig } from './harnessConfigRepair';

const dir = useTempDir();

it('migrates every older version', () => {
  const file = path.join(dir(), 'config.json');
  const updates = { channel: 'latest', autoDownload: true };
  // Each pair is the file before and after. A missing version counts as 1, so the first pair goes
  // through every step, and the flat `m` wins over the nested `n`. For 2.5, index 1.5 holds no
  // step, so only the version changes.
  const cases: [object, object][] = [
    [
      {
        preferences: {
          defaultModel: 'm',
          defaultDeliveryMode: 'x',
          defaultCodeMode: 'cli',
          chat: { defaultModel: 'n' },
          general: {},
        },
      },
      {
        preferences: {
          general: {},
          chat: { defaultModel: 'm' },
          code: { defaultModel: AUTO_MODEL_REF, defaultCodeMode: 'cli' },
        },
        configVersion: 6,
        updates,
      },
    ],
    [
      { configVersion: 4, updates: { autoDownload: false }, preferences: { code: { defaultModel: 'own' } } },
      {
        configVersion: 6,
        updates: { autoDownload: false, channel: 'latest' },
        preferences: { code: { defaultModel: 'own' } },
      },
    ],
    [
      { configVersion: 5, preferences: { chat: { defaultModel: MULTI_MODEL_ID } } },
      { configVersion: 6, preferences: { chat: { defaultModel: DEEPSEEK_MODEL_REF } } },
    ],
    [{ configVersion: 2.5 }, { configVersion: 6 }],
    [
      { configVersion: 7, preferences: { chat: { defaultModel: MULTI_MODEL_ID } } },
      { configVersion: 7, preferences: { chat: { defaultModel: MULTI_MODEL_ID } } },
    ],
  ];
  for (const [before, after] of cases) {
    fs.writeFileSync(file, JSON.stringify(before));
    migrateConfigSync(file);
    expect(JSON.parse(fs.readFileSync(file, 'utf8'))).toEqual(after);
  }
  // Parsing fails before anything is written, so the text must stay exactly the same.
  fs.writeFileSync(file, '{ broken');
  migrateConfigSync(file);
  expect(fs.readFileSync(file, 'utf8')).toBe('{ broken');
});

it('moves unreadable agent files aside, each to its own path', () => {
  const now = new Date('2026-01-05T09:30:00Z');
  const cli = path.join(dir(), 'config.json');
  const auth = path.join(dir(), 'auth.json');
  // A list is valid JSON, so this file stays in place, while the empty one below fails to parse.
  fs.writeFileSync(cli, '[]');
  fs.writeFileSync(auth, '');
  const [first] = repairInvalidHarnessConfig(dir(), cli, now);
  // The first call moved the file away, so it has to exist again to be moved a second time.
  fs.writeFileSync(auth, '{');
  const [second] = repairInvalidHarnessConfig(dir(), cli, now);
  expect(path.relative(dir(), first!.backupPath)).toBe('backups/auth.json.2026-01-05T09-30-00.000Z.invalid');
  expect(second!.backupPath).toBe(`${first!.backupPath}.1`);
  expect(fs.readFileSync(second!.backupPath, 'utf8')).toBe('{');
  expect(fs.readdirSync(dir()).sort()).toEqual(['backups', 'config.json']);
});
