// Hands a link to the desktop. Its text may come from the agent, so a click on it must never run anything.
import fs from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import type { SystemOpener } from '@/shell/contract';
import { requireAnswer } from './answeringFolder';

const PLAIN_DOCUMENTS = new Set(['.txt', '.text', '.md', '.markdown', '.rst', '.log']);

/**
 * The document that a path leads to, and null for anything else: a document's name can be a link to a program, or a
 * folder. The answer is text that no usual program runs. Every other file is left for the user to open.
 */
export async function findPlainDocument(file: string): Promise<string | null> {
  const target = await fs.realpath(file);
  const isDocument = PLAIN_DOCUMENTS.has(path.extname(target).toLowerCase()) && (await fs.stat(target)).isFile();
  return isDocument ? target : null;
}

/** Of files, only a plain document is opened; any other is shown in its folder. */
export async function openLink(system: SystemOpener, url: string): Promise<void> {
  if (new URL(url).protocol !== 'file:') return system.openUrl(url);
  const file = fileURLToPath(url);
  await requireAnswer(file);
  const document = await findPlainDocument(file);
  return document === null ? system.revealItem(file) : system.openPath(document);
}
