// Opens a link with the desktop. The link may come from the agent, so a click on it must never run a program.
import fs from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import type { SystemOpener } from '@/shell/contract';
import { requireResponsive } from './responsiveFolder';

const PLAIN_DOCUMENTS = new Set(['.txt', '.text', '.md', '.markdown', '.rst', '.log']);

/**
 * Returns the document that a path leads to, or null for anything else: what looks like a document may be a folder, or
 * a link to a program. Only text that no usual program executes counts as a document.
 */
export async function findPlainDocument(file: string): Promise<string | null> {
  const target = await fs.realpath(file);
  const isDocument = PLAIN_DOCUMENTS.has(path.extname(target).toLowerCase()) && (await fs.stat(target)).isFile();
  return isDocument ? target : null;
}

/** Opens a local file only if it is a plain document. Any other file is shown in its folder. */
export async function openLink(system: SystemOpener, url: string): Promise<void> {
  if (new URL(url).protocol !== 'file:') return system.openUrl(url);
  const file = fileURLToPath(url);
  await requireResponsive(file);
  const document = await findPlainDocument(file);
  return document === null ? system.revealItem(file) : system.openPath(document);
}
