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
    await Promise.all([fresh, target].map(takeOwnership));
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
    await takeOwnership(aside);
    await fs.rm(aside, { recursive: true });
  } catch (error) {
    log.warn({ aside }, 'what is left of a replaced skill could not be removed', error);
  }
}

/**
 * A copy has the rights of its source: one from a read-only place could be neither moved nor emptied, and in one from a
 * shared place everybody could change what the agent is told. Whoever then tries to use it reports what stays as it is.
 */
export async function takeOwnership(copy: string): Promise<void> {
  try {
    const stats = await fs.lstat(copy);
    const isFolder = stats.isDirectory();
    // What a link leads to belongs to somebody else.
    if (!isFolder && !stats.isFile()) return;
    await fs.chmod(copy, (isFolder ? stats.mode | 0o700 : stats.mode) & ~0o022);
    if (isFolder) for (const name of await fs.readdir(copy)) await takeOwnership(path.join(copy, name));
  } catch {
    // It is somebody else's, or gone.
  }
}
