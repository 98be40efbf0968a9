// Sets preferences for which Chromium has no arguments, so that it doesn't offer to save passwords or addresses, or to
// translate pages, and doesn't contact Google's name servers when it can't find a site.
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const PREFERENCES = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  alternate_error_pages: { enabled: false },
};

/** Also adds what the profile of an earlier version lacks. Call this only while no browser uses the profile. */
export function providePreferences(profileDir: string): void {
  const dir = join(profileDir, 'Default');
  mkdirSync(dir, { recursive: true, mode: 0o700 });
  const file = join(dir, 'Preferences');
  const newFile = `${file}.new`;
  const isNew = !existsSync(file);
  try {
    const stored = isNew ? {} : (JSON.parse(readFileSync(file, 'utf8')) as object);
    if (Object.keys(PREFERENCES).every((name) => name in stored)) return;
    writeFileSync(newFile, JSON.stringify({ ...PREFERENCES, ...stored }), { mode: 0o600 });
    renameSync(newFile, file);
  } catch (error) {
    rmSync(newFile, { force: true });
    // An existing profile also works without them, for example on a full disk. Chromium replaces a damaged file itself.
    if (isNew) throw error;
  }
}
