// Hands a link to the desktop. Its text may come from the agent, so a click on it must never run anything.
import fs from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import type { SystemOpener } from '@/shell/contract';

const PLAIN_DOCUMENTS = new Set(['.txt', '.text', '.md', '.markdown', '.rst', '.log']);

/** Text that no usual program runs. Every other file is left for the user to open. */
export const isPlainDocument = (file: string): boolean => PLAIN_DOCUMENTS.has(path.extname(file).toLowerCase());

/** Of files, only a plain document is opened; any other is shown in its folder. */
export async function openLink(system: SystemOpener, url: string): Promise<void> {
  if (new URL(url).protocol !== 'file:') return system.openUrl(url);
  const file = fileURLToPath(url);
  // A document's name can be a symbolic link to a program, or a folder.
  const target = await fs.realpath(file);
  const opens = isPlainDocument(target) && (await fs.stat(target)).isFile();
  return opens ? system.openPath(target) : system.revealItem(file);
}
