// Finds out where a path leads if some of its folders are symbolic links.
import fs from 'node:fs/promises';
import path from 'node:path';

/** The end of the path may not exist yet. */
export const realPath = (file: string): Promise<string> =>
  fs.realpath(file).catch(async (error: unknown) => {
    const parent = path.dirname(file);
    if (parent === file) throw error;
    return path.join(await realPath(parent), path.basename(file));
  });
