import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { findBrowsers } from './findBrowser.mjs';
import { profileDirFor } from './profileDir';

const dir = mkdtempSync(join(tmpdir(), 'find-browser-'));
const home = join(dir, 'home');
const at = (name: string) => join(dir, name);
const program = (name: string, text = '') => writeFileSync(at(name), `#!/bin/sh\n${text}\n`, { mode: 0o700 });

// The same programs and links as on Ubuntu with Chrome.
program('snap');
symlinkSync('snap', at('chromium'));
program('chromium-browser', 'exec /snap/bin/chromium "$@"');
program('chrome');
symlinkSync('chrome', at('google-chrome'));
symlinkSync('google-chrome', at('google-chrome-stable'));

afterAll(() => rmSync(dir, { recursive: true }));

it('finds each browser once, and snaps last', () => {
  // This machine's own browsers are found too.
  const found = [...findBrowsers({ PATH: dir }, 'linux')].filter((path) => path.startsWith(dir));
  expect(found).toEqual([at('google-chrome-stable'), at('chromium')]);
  const VEXEL_BROWSER_PATH = at('chromium-browser');
  expect([...findBrowsers({ PATH: dir, VEXEL_BROWSER_PATH }, 'linux')]).toEqual([VEXEL_BROWSER_PATH]);
});

it('gives a snap a profile that it can use, and each browser the text that was typed last', () => {
  const profileOf = (name: string, usualDir: string) => profileDirFor(at(name), usualDir, () => home);
  const hidden = join(home, '.config/App/window');
  const visible = join(home, 'project/.demo/window');
  const own = join(home, 'snap/chromium/common/vexel-tavrin');
  const text = (profile: string) => join(profile, 'Default/Local Storage/leveldb/LOG');
  const type = (profile: string, typed: string, time: number) => {
    mkdirSync(dirname(text(profile)), { recursive: true });
    writeFileSync(text(profile), typed);
    utimesSync(text(profile), time, time);
  };
  type(hidden, 'first', 1);
  expect(profileOf('google-chrome', hidden)).toBe(hidden);
  expect(profileOf('chromium', visible)).toBe(visible);
  for (const name of ['chromium', 'chromium-browser']) expect(profileOf(name, hidden)).toBe(join(own, hidden));
  expect(readFileSync(text(join(own, hidden)), 'utf8')).toBe('first');
  expect(profileOf('chromium', '/srv/window')).toBe(join(own, '/srv/window'));

  // The clock was a year ahead.
  const now = Date.now() / 1000;
  type(join(own, hidden), 'second', now + 365 * 24 * 60 * 60);
  profileOf('chromium', hidden);
  profileOf('google-chrome', hidden);
  expect(readFileSync(text(hidden), 'utf8')).toBe('second');
  type(hidden, 'third', now + 60);
  profileOf('google-chrome', hidden);
  expect(readFileSync(text(hidden), 'utf8')).toBe('third');
});
