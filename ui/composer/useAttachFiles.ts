// Attaches files that were picked, dropped or pasted: one after the other, each under a name of its own.
import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import type { ComposerAction } from '@/shared/constants/preferences';
import { DEFAULT_PASTED_FILE_NAME, type FileAttachment } from '@/shared/types/attachment';
import { makeUniqueAttachmentPath } from '@/shared/utils/attachments';

/**
 * Makes one file an attachment of the draft and completes when it is there, with its path. The suggested name is the path
 * for data that has none on the disk. What it throws is shown to the user.
 */
export type AttachFile = (file: File, suggestedName: string) => Promise<string | undefined>;

export function useAttachFiles(attachments: readonly FileAttachment[], onAttachFile: AttachFile | undefined) {
  const latest = useRef({ attachments, onAttachFile });
  useLayoutEffect(() => {
    latest.current = { attachments, onAttachFile };
  });
  /** What an Enter meant that was pressed meanwhile. The prompt goes when it is complete, so a failure forgets it. */
  const earlyEnterRef = useRef<ComposerAction>(undefined);
  const before = useRef<Promise<unknown>>(Promise.resolve());
  const [running, setRunning] = useState(0);
  /** What has been attached and is not yet named in the prompt. They go with the composer, never to another draft. */
  const [pendingRefPaths, setPendingRefPaths] = useState<readonly string[]>([]);
  const onRefsInserted = useCallback(
    (settled: readonly string[]) => setPendingRefPaths((paths) => paths.filter((path) => !settled.includes(path))),
    [],
  );

  /** Fails with the first file that cannot be attached; those before it stay. */
  const attachFiles = useCallback((files: readonly File[]): Promise<void> => {
    // The composer may show another draft before all of them are attached.
    const { onAttachFile: attachFile } = latest.current;
    const attachEach = async () => {
      const given: FileAttachment[] = [];
      for (const file of files) {
        const name = makeUniqueAttachmentPath(file.name || DEFAULT_PASTED_FILE_NAME, [
          ...latest.current.attachments,
          ...given,
        ]);
        given.push({ path: name });
        const path = await attachFile?.(file, name);
        if (path !== undefined) setPendingRefPaths((paths) => [...paths, path]);
      }
    };
    const attachAll = () =>
      attachEach().catch((error: unknown) => {
        earlyEnterRef.current = undefined;
        throw error;
      });
    setRunning((count) => count + 1);
    const run = before.current.then(attachAll).finally(() => setRunning((count) => count - 1));
    before.current = run.catch(() => {});
    return run;
  }, []);

  return { attachFiles, isAttaching: running > 0, earlyEnterRef, pendingRefPaths, onRefsInserted };
}
