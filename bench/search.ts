// Measures how quickly the composer's "@" lists the files that were changed last.
import fs from 'node:fs/promises';
import path from 'node:path';
import { SearchService } from '@/main/workspace/searchService';
import { compare, inTemporaryFolder, type Measurement } from './measurement';

const FOLDERS = 100;
const FILES_EACH = 49;
const BATCH_SIZE = 64;

async function readBare(root: string): Promise<void> {
  const files: string[] = [];
  for (const folder of await fs.readdir(root)) {
    for (const { name } of await fs.readdir(`${root}/${folder}`, { withFileTypes: true }))
      files.push(`${root}/${folder}/${name}`);
  }
  while (files.length > 0) await Promise.all(files.splice(0, BATCH_SIZE).map((file) => fs.stat(file)));
}

export const benchFileSearch = (): Promise<Measurement> =>
  inTemporaryFolder(async (root) => {
    for (let folder = 0; folder < FOLDERS; folder++) {
      const dir = path.join(root, `module${folder}`);
      await fs.mkdir(dir);
      for (let file = 0; file < FILES_EACH; file++) await fs.writeFile(path.join(dir, `file${file}.ts`), '');
    }
    const service = new SearchService(() => root);
    return compare(
      'the newest of 5,000 entries, against reading them',
      1.3,
      () => service.searchFiles(''),
      () => readBare(root),
    );
  });
