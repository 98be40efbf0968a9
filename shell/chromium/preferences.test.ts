import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { providePreferences } from './preferences';

const dir = useTempDir();

it("adds what an earlier version's profile lacks, and keeps everything else", () => {
  const file = join(dir(), 'Default/Preferences');
  const read = () => readFileSync(file, 'utf8');
  mkdirSync(join(dir(), 'Default'));
  writeFileSync(file, '{"translate":{"enabled":false,"recent":"de"},"partition":{"zoom":2}}');
  providePreferences(dir());
  expect(JSON.parse(read())).toMatchObject({
    translate: { enabled: false, recent: 'de' },
    partition: { zoom: 2 },
    alternate_error_pages: { enabled: false },
  });

  writeFileSync(file, '{"damaged');
  providePreferences(dir());
  expect(read()).toBe('{"damaged');
});
