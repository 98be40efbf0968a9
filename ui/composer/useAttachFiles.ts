// Attaches files that were chosen, dropped or pasted, one at a time and each under a unique name.
import { useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { ComposerAction } from '@/shared/constants/preferences';
import { DEFAULT_PASTED_FILE_NAME, type FileAttachment } from '@/shared/types/attachment';
import { makeUniqueAttachmentPath } from '@/shared/utils/attachments';

/**
 * Attaches one file to the draft and resolves with the attachment's path. Data that isn't on disk gets the suggested
 * name as its path. If this rejects, the error's message is shown to the user.
 */
export type AttachFile = (file: File, suggestedName: string) => Promise<string | undefined>;

export function useAttachFiles(
  draftKey: string | undefined,
  attachments: readonly FileAttachment[],
  onAttachFile: AttachFile | undefined,
) {
  const latest = useRef({ draftKey, attachments, onAttachFile });
  useLayoutEffect(() => {
    latest.current = { draftKey, attachments, onAttachFile };
  });
  /**
   * The action of an Enter that was pressed while files were being attached. The prompt is sent once it is complete. If
   * a file can't be attached, the Enter is ignored.
   */
  const earlyEnterRef = useRef<ComposerAction>(undefined);
  const before = useRef<Promise<unknown>>(Promise.resolve());
  const [running, setRunning] = useState(0);
  /** Files that have been attached but aren't mentioned in the prompt yet, by their draft. */
  const [pendingRefs, setPendingRefs] = useState<readonly { draftKey: string | undefined; path: string }[]>([]);
  const pendingRefPaths = useMemo(
    () => pendingRefs.filter((ref) => ref.draftKey === draftKey).map(({ path }) => path),
    [pendingRefs, draftKey],
  );
  const onRefsInserted = useCallback(
    (settled: readonly string[]) =>
      setPendingRefs((refs) => refs.filter((ref) => ref.draftKey !== draftKey || !settled.includes(ref.path))),
    [draftKey],
  );

  /** Rejects at the first file that can't be attached. The files before it stay attached. */
  const attachFiles = useCallback((files: readonly File[]): Promise<void> => {
    // The composer may show another draft before all files are attached.
    const { draftKey: draft, onAttachFile: attachFile } = latest.current;
    const attachEach = async () => {
      const given: FileAttachment[] = [];
      for (const file of files) {
        const name = makeUniqueAttachmentPath(file.name || DEFAULT_PASTED_FILE_NAME, [
          ...latest.current.attachments,
          ...given,
        ]);
        given.push({ path: name });
        const path = await attachFile?.(file, name);
        if (path !== undefined) setPendingRefs((refs) => [...refs, { draftKey: draft, path }]);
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
