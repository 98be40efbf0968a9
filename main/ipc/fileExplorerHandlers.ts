// The files in a session's folder, for the file tree and the viewers, and the watch for their changes.
import { z } from 'zod';
import type { OperationName, OperationReply } from '@/bridge/operations';
import { registerHandler, validate } from './registerHandler';
import type { IpcServices } from './services';

const listDirSchema = z.object({ cwd: z.string().optional(), dirPath: z.string().optional() });
const readFileSchema = z.object({ cwd: z.string().optional(), filePath: z.string().min(1) });
const watchFilesSchema = z.object({ cwd: z.string() });

type ExplorerServices = Pick<IpcServices, 'channels' | 'fileService' | 'fileWatcher' | 'getDefaultCwd'>;

type ReadOperation = Extract<OperationName, `fsRead${string}`>;

export function registerFileExplorerHandlers(services: ExplorerServices): OperationName[] {
  const { channels, fileService: files, fileWatcher, getDefaultCwd } = services;
  const reader = <O extends ReadOperation>(
    channel: O,
    read: (cwd: string, filePath: string) => Promise<OperationReply<O>>,
  ) =>
    registerHandler(channels, channel, (payload) => {
      const { cwd, filePath } = validate(channel, readFileSchema, payload);
      return read(cwd || getDefaultCwd(), filePath);
    });
  return [
    registerHandler(channels, 'fsListDir', (payload) => {
      const { cwd, dirPath } = validate('fsListDir', listDirSchema, payload ?? {});
      return files.listDir(cwd || getDefaultCwd(), dirPath);
    }),
    reader('fsReadFile', (cwd, filePath) => files.readFile(cwd, filePath)),
    reader('fsReadImage', (cwd, filePath) => files.readImage(cwd, filePath)),
    reader('fsReadDocument', files.readDocument),
    reader('fsReadPdf', files.readPdf),
    reader('fsReadSlides', files.readSlides),
    reader('fsReadSheet', files.readSheet),
    registerHandler(channels, 'watchFiles', (payload) =>
      fileWatcher.watch(validate('watchFiles', watchFilesSchema, payload).cwd),
    ),
    registerHandler(channels, 'stopWatchFiles', (payload) =>
      fileWatcher.stop(validate('stopWatchFiles', watchFilesSchema, payload).cwd),
    ),
  ];
}
