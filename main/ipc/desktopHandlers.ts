// Opens, shows and picks files, folders and links with the operating system.
import os from 'node:os';
import { z } from 'zod';
import type { PathProbe } from '@/bridge/operations';
import { requireResponsiveFile } from '@/main/core/responsiveFolder';
import type { PlatformHost } from '@/main/core/platformHost';
import { readFileMimeType } from '@/main/workspace/mimeTypes';
import { isSafeExternalUrl } from '@/shared/utils/externalUrl';
import { expandHomeAnchor, isAbsolutePath, relativeToCwd } from '@/shared/utils/filePaths';
import type { IpcServices } from './services';
import { type Handlers, on } from './registerHandler';

const absolutePath = z.string().min(1).refine(isAbsolutePath, { message: 'path must be absolute' });
const pathSchema = z.object({ path: z.string().min(1) });
const probePathSchema = z.object({ path: absolutePath, cwd: absolutePath.optional() });
const openUrlSchema = z.object({ url: z.string().refine((url) => URL.canParse(url), { message: 'Invalid URL' }) });
const pickFilesSchema = z.looseObject({ defaultPath: z.string().min(1).optional() });

const inHome = (path: string) => expandHomeAnchor(path, os.homedir());

export function desktopHandlers({ host }: IpcServices): Handlers {
  const { editor } = host;
  return {
    openFile: on(pathSchema, ({ path }) => editor.openFile(inHome(path))),
    showItemInFolder: on(pathSchema, ({ path }) => editor.showItemInFolder(inHome(path))),
    probePath: on(probePathSchema, ({ path, cwd }) => probePath(host, path, cwd)),
    openUrl: on(openUrlSchema, async ({ url }) => {
      if (isSafeExternalUrl(url)) await editor.openExternal(url);
    }),
    pickDirectory: () => editor.pickDirectory(),
    pickFiles: on(pickFilesSchema, ({ defaultPath }) => editor.pickFiles(defaultPath)),
  };
}

/** Returns the type of the file at a path that a text mentions, and the path relative to the session's folder. */
async function probePath({ fs }: PlatformHost, given: string, cwd?: string): Promise<PathProbe> {
  const path = inHome(given);
  // If the home folder is inside the session's folder, "~/…" is clearer than the relative path.
  const isAnchoredAbove = path !== given && cwd !== undefined && relativeToCwd(cwd, os.homedir()) !== null;
  const cwdRelative = isAnchoredAbove ? null : relativeToCwd(cwd, path);
  try {
    await requireResponsiveFile(path, cwd);
    const { type } = await fs.stat(path);
    return { kind: type, mimeType: type === 'file' ? await readFileMimeType(path) : null, cwdRelative };
  } catch {
    return { kind: null, mimeType: null, cwdRelative };
  }
}
