// Replaces a skill's folder with another one. The old folder is kept until the new one is complete, even if the
// application exits in between.
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { removeFolder } from '@/main/core/removeFolder';

const log = createLogger('skills');

/**
 * The name of the temporary folder that contains both versions during a replacement. This folder is next to the skills,
 * so that moving a version is a single rename. Its name starts with a dot, so that it isn't listed as a skill.
 */
const ASIDE = /^\.[\da-f-]{36}\.aside$/;

/** `copy` may read from the old folder, so that is only moved when the copy is complete. */
export async function replaceFolder(target: string, copy: (fresh: string) => Promise<void>): Promise<void> {
  const aside = path.join(path.dirname(target), `.${randomUUID()}.aside`);
  // Names of skills never start with a dot.
  const fresh = path.join(aside, '.new');
  await fs.mkdir(aside);
  try {
    await copy(fresh);
    await Promise.all([fresh, target].map(fixPermissions));
    await fs.rename(target, path.join(aside, path.basename(target))).catch((error: unknown) => {
      if (!isEnoent(error)) throw error;
    });
    await fs.rename(fresh, target);
  } finally {
    await clearAside(aside);
  }
}

/** Cleans up replacements that were interrupted when the application exited. */
export async function cleanUpInterruptedReplacements(skillsDir: string): Promise<void> {
  const names = await fs.readdir(skillsDir).catch(() => []);
  for (const name of names.filter((name) => ASIDE.test(name))) await clearAside(path.join(skillsDir, name));
}

/** Restores the old folder, unless the new one is already in its place. */
async function clearAside(aside: string): Promise<void> {
  try {
    const old = (await fs.readdir(aside)).find((name) => !name.startsWith('.'));
    const target = old && path.join(path.dirname(aside), old);
    if (target && !existsSync(target)) await fs.rename(path.join(aside, old), target);
    await removeFolder(aside);
  } catch (error) {
    log.warn({ aside }, 'could not remove the temporary folder of a replaced skill', error);
  }
}

/**
 * Makes sure that the user can change and delete the copy, and that other users can't change it. A copy has the
 * permissions of its source: the user could neither move nor delete the copy of a read-only folder, and other users
 * could change the agent's instructions in the copy of a shared one. Errors are ignored here, because whatever uses the
 * copy next will report them.
 */
async function fixPermissions(copy: string): Promise<void> {
  try {
    const stats = await fs.lstat(copy);
    const isFolder = stats.isDirectory();
    // Don't change the target of a link.
    if (!isFolder && !stats.isFile()) return;
    await fs.chmod(copy, (isFolder ? stats.mode | 0o700 : stats.mode) & ~0o022);
    if (isFolder) for (const name of await fs.readdir(copy)) await fixPermissions(path.join(copy, name));
  } catch {
    // The copy belongs to another user or no longer exists.
  }
}
