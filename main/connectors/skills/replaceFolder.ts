// Puts a skill's folder in the place of another. Until the new one is whole, the old one stays, whatever happens.
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';

const log = createLogger('skills');

/** Stands beside the skills, so that moving cannot fail halfway, and begins with a dot, so that it counts as none. */
const ASIDE = /^\.[\da-f-]{36}\.aside$/;

/** The old folder may even be what is copied. */
export async function replaceFolder(target: string, copy: (fresh: string) => Promise<void>): Promise<void> {
  const aside = path.join(path.dirname(target), `.${randomUUID()}.aside`);
  // No skill's name begins with a dot.
  const fresh = path.join(aside, '.new');
  await fs.mkdir(aside);
  try {
    await copy(fresh);
    await Promise.all([fresh, target].map(unlockFolders));
    await fs.rename(target, path.join(aside, path.basename(target))).catch((error: unknown) => {
      if (!isEnoent(error)) throw error;
    });
    await fs.rename(fresh, target);
  } finally {
    await clearAside(aside);
  }
}

/** For what the end of the application cut off. */
export async function clearCutOffReplacements(skillsDir: string): Promise<void> {
  const names = await fs.readdir(skillsDir).catch(() => []);
  for (const name of names.filter((name) => ASIDE.test(name))) await clearAside(path.join(skillsDir, name));
}

/** The old folder goes back to its place, unless the new one has taken it. */
async function clearAside(aside: string): Promise<void> {
  try {
    const old = (await fs.readdir(aside)).find((name) => !name.startsWith('.'));
    const target = old && path.join(path.dirname(aside), old);
    if (target && !existsSync(target)) await fs.rename(path.join(aside, old), target);
    await unlockFolders(aside);
    await fs.rm(aside, { recursive: true });
  } catch (error) {
    log.warn({ aside }, 'what is left of a replaced skill could not be removed', error);
  }
}

/**
 * A copy of folders from a read-only place is read-only itself, and can be neither moved nor emptied. What stays locked
 * is told by whoever tries.
 */
export async function unlockFolders(dir: string): Promise<void> {
  try {
    const stats = await fs.lstat(dir);
    // What a link leads to is not ours.
    if (!stats.isDirectory()) return;
    await fs.chmod(dir, stats.mode | 0o700);
    for (const name of await fs.readdir(dir)) await unlockFolders(path.join(dir, name));
  } catch {
    // It is somebody else's, or gone.
  }
}
