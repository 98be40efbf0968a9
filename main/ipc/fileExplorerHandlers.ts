// The files in a session's folder, for the file tree and the viewers, and the watch for their changes.
import { z } from 'zod';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const listDirSchema = z.object({ cwd: z.string().optional(), dirPath: z.string().optional() });
const readFileSchema = z.object({ cwd: z.string().optional(), filePath: z.string().min(1) });
const watchFilesSchema = z.object({ cwd: z.string() });

type Read<Result> = (cwd: string, filePath: string) => Promise<Result>;

export function fileExplorerHandlers(services: IpcServices): Handlers {
  const { fileService: files, fileWatcher, getDefaultCwd } = services;
  /** Returns the folder in which to read this path. From now on, changes to the path are reported. */
  function folderOf(cwd: string | undefined, shownPath: string): string {
    const folder = cwd || getDefaultCwd();
    void fileWatcher.followLink(folder, shownPath);
    return folder;
  }
  const reader = <Result>(read: Read<Result>) =>
    on(readFileSchema, ({ cwd, filePath }) => read(folderOf(cwd, filePath), filePath));
  return {
    fsListDir: on(listDirSchema, ({ cwd, dirPath = '' }) => files.listDir(folderOf(cwd, dirPath), dirPath)),
    fsReadFile: reader((cwd, filePath) => files.readFile(cwd, filePath)),
    fsReadImage: reader((cwd, filePath) => files.readImage(cwd, filePath)),
    fsReadDocument: reader(files.readDocument),
    fsReadPdf: reader(files.readPdf),
    fsReadSlides: reader(files.readSlides),
    fsReadSheet: reader(files.readSheet),
    watchFiles: on(watchFilesSchema, ({ cwd }) => fileWatcher.watch(cwd)),
    stopWatchFiles: on(watchFilesSchema, ({ cwd }) => fileWatcher.stop(cwd)),
  };
}
