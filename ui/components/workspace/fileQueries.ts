// Hooks for the files of a folder. Their results are cached while they are shown, and read again when the files change.
import { useQueries, useQuery, type UseQueryResult } from '@tanstack/react-query';
import { useCallback, useMemo } from 'react';
import type { BytesReadResult, DirEntry, FileReadResult, ImageReadResult } from '@/shared/types/files';
import { ipc } from '@/ui/foundation/ipc';
import { queryClient } from '@/ui/foundation/queryClient';
import { fsKeys, type FsReadKind } from './queryKeys';
import { useReload } from './useReload';
import { useRepoWatcher } from './useRepoWatcher';

type Folder = string | null | undefined;

const NO_ENTRIES: readonly DirEntry[] = [];

const listDirQuery = (cwd: Folder, dirPath?: string) => ({
  queryKey: fsKeys.listDir(cwd, dirPath),
  queryFn: () => ipc.fsListDir(dirPath, cwd!),
});

/**
 * Lists several folders within one that `useListDir` is watching, by path. Folders that are still being read are
 * missing.
 */
export function useListDirs(cwd: string, dirPaths: readonly string[]): ReadonlyMap<string, readonly DirEntry[]> {
  const combine = useCallback(
    (listings: UseQueryResult<DirEntry[]>[]) =>
      new Map(
        listings.flatMap(({ data, isError, isPending }, index) =>
          isPending ? [] : [[dirPaths[index]!, (!isError && data) || NO_ENTRIES] as const],
        ),
      ),
    [dirPaths],
  );
  return useQueries({ queries: dirPaths.map((dirPath) => listDirQuery(cwd, dirPath)), combine });
}

/** Lists the folder `cwd` itself if there is no path. */
export function useListDir(cwd: Folder, dirPath?: string, enabled = true) {
  useRepoWatcher(cwd, { files: true, active: enabled });
  const query = listDirQuery(cwd, dirPath);
  const { data, isError, isPending } = useQuery({ ...query, enabled: !!cwd && enabled });
  const reload = useReload(query.queryKey);
  const entries: readonly DirEntry[] = (cwd && !isError && data) || NO_ENTRIES;
  const loading = !!cwd && enabled && isPending;
  return useMemo(() => ({ entries, loading, reload }), [entries, loading, reload]);
}

/** Reads one file with one of the main process's operations. If that fails, the result is `failed`. */
function useRead<T>(
  kind: FsReadKind,
  cwd: Folder,
  path: string | null | undefined,
  nothing: T,
  failed: T,
  read: () => Promise<T>,
  enabled = true,
) {
  const isRequested = !!cwd && !!path;
  useRepoWatcher(cwd, { files: true, active: isRequested && enabled });
  const key = fsKeys.read(kind, cwd, path ?? '');
  const query = useQuery({
    queryKey: key,
    queryFn: () => read().catch(() => failed),
    enabled: isRequested && enabled,
  });
  const { data, isPending } = query;
  return { answer: (isRequested && data) || nothing, loading: isRequested && isPending, reload: useReload(key), query };
}

export interface FileReadState extends Omit<FileReadResult, 'path'> {
  /** The file exists, but could not be read. */
  failed?: true;
}

const EMPTY_READ_STATE: FileReadState = { content: null, truncated: false, size: 0, mimeType: null };
const FAILED_READ_STATE: FileReadState = { ...EMPTY_READ_STATE, content: '', failed: true };

/**
 * For a missing file, the content is an empty string. For any other file that the main process doesn't return, it is
 * null.
 */
const mapFileReadResult = ({ path: _path, ...read }: FileReadResult): FileReadState => ({
  ...read,
  content: read.truncated && read.size === 0 ? '' : read.content,
});

const readText = async (cwd: string, filePath: string): Promise<FileReadState> =>
  mapFileReadResult(await ipc.fsReadFile(filePath, cwd));

const useTextRead = (cwd: Folder, filePath: string | null | undefined, enabled: boolean) =>
  useRead('readFile', cwd, filePath, EMPTY_READ_STATE, FAILED_READ_STATE, () => readText(cwd!, filePath!), enabled);

/** Starts to read a file that is about to be shown. */
export const readAhead = (cwd: string, filePath: string): void =>
  void queryClient.prefetchQuery({
    queryKey: fsKeys.read('readFile', cwd, filePath),
    queryFn: () => readText(cwd, filePath).catch(() => FAILED_READ_STATE),
  });

/** While `enabled` is false, the last result is kept, and nothing is read or watched. */
export function useReadFile(cwd: Folder, filePath: string | null | undefined, enabled = true) {
  const { answer, loading, reload } = useTextRead(cwd, filePath, enabled);
  return useMemo(() => ({ ...answer, loading, reload }), [answer, loading, reload]);
}

/** The file of a viewer that may be hidden. `isCurrent` is false while the file is being read again. */
export function useViewedFile(cwd: Folder, filePath: string, isShown: boolean) {
  const { answer, query } = useTextRead(cwd, filePath, isShown);
  return { file: answer, isCurrent: !query.isFetching };
}

const NO_BYTES: BytesReadResult = { base64: null, mimeType: null };

/** The cache key and the operation for each type of document. */
const READ_BYTES_CHANNELS = {
  document: ['readDocument', 'fsReadDocument'],
  pdf: ['readPdf', 'fsReadPdf'],
  slides: ['readSlides', 'fsReadSlides'],
  sheet: ['readSheet', 'fsReadSheet'],
} as const;

export function useReadBytes(
  channel: keyof typeof READ_BYTES_CHANNELS,
  cwd: Folder,
  filePath: string | null | undefined,
  enabled = true,
) {
  const [kind, operation] = READ_BYTES_CHANNELS[channel];
  const { answer, loading, reload } = useRead(
    kind,
    cwd,
    filePath,
    NO_BYTES,
    NO_BYTES,
    () => ipc[operation](filePath!, cwd!),
    enabled,
  );
  return useMemo(() => ({ ...answer, loading, reload }), [answer, loading, reload]);
}

const NO_IMAGE: ImageReadResult = { dataUrl: null };

export function useReadImage(cwd: Folder, filePath: string | null | undefined, enabled = true) {
  const { answer, loading, reload } = useRead(
    'readImage',
    cwd,
    filePath,
    NO_IMAGE,
    NO_IMAGE,
    () => ipc.fsReadImage(filePath!, cwd!),
    enabled,
  );
  return useMemo(() => ({ ...answer, loading, reload }), [answer, loading, reload]);
}
