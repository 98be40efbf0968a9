// Opens, shows and picks files, folders and links with the operating system.
import os from 'node:os';
import { z } from 'zod';
import type { OperationName, PathProbe } from '@/bridge/operations';
import { requireResponsiveFile } from '@/main/core/responsiveFolder';
import type { PlatformHost } from '@/main/core/platformHost';
import { readFileMimeType } from '@/main/workspace/mimeTypes';
import { isSafeExternalUrl } from '@/shared/utils/externalUrl';
import { expandHomeAnchor, isAbsolutePath, relativeToCwd } from '@/shared/utils/filePaths';
import type { IpcServices } from './services';
import { registerHandler, registerPlainHandler, validate } from './registerHandler';

const absolutePath = z.string().min(1).refine(isAbsolutePath, { message: 'path must be absolute' });
const pathSchema = z.object({ path: z.string().min(1) });
const probePathSchema = z.object({ path: absolutePath, cwd: absolutePath.optional() });
const openUrlSchema = z.object({ url: z.string().refine((url) => URL.canParse(url), { message: 'Invalid URL' }) });
const pickFilesSchema = z.looseObject({ defaultPath: z.string().min(1).optional() });

const inHome = (path: string) => expandHomeAnchor(path, os.homedir());

export function registerDesktopHandlers({ channels, host }: Pick<IpcServices, 'channels' | 'host'>): OperationName[] {
  const { editor } = host;
  return [
    registerHandler(channels, 'openFile', (payload) =>
      editor.openFile(inHome(validate('openFile', pathSchema, payload).path)),
    ),
    registerHandler(channels, 'showItemInFolder', (payload) =>
      editor.showItemInFolder(inHome(validate('showItemInFolder', pathSchema, payload).path)),
    ),
    registerHandler(channels, 'probePath', (payload) => {
      const { path, cwd } = validate('probePath', probePathSchema, payload);
      return probePath(host, path, cwd);
    }),
    registerHandler(channels, 'openUrl', async (payload) => {
      const { url } = validate('openUrl', openUrlSchema, payload);
      if (isSafeExternalUrl(url)) await editor.openExternal(url);
    }),
  ];
}

export function registerFilePickerHandlers({
  channels,
  host,
}: Pick<IpcServices, 'channels' | 'host'>): OperationName[] {
  return [
    registerPlainHandler(channels, 'pickDirectory', () => host.editor.pickDirectory()),
    registerHandler(channels, 'pickFiles', (payload) =>
      host.editor.pickFiles(validate('pickFiles', pickFilesSchema, payload ?? {}).defaultPath),
    ),
  ];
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
