// Attaches files that were chosen, dropped or pasted, one at a time and each under a unique name.
import { type RefObject, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { create } from 'zustand';
import type { ComposerAction } from '@/shared/constants/preferences';
import { DEFAULT_PASTED_FILE_NAME, type FileAttachment } from '@/shared/types/attachment';
import { makeUniqueAttachmentPath } from '@/shared/utils/attachments';
import { keepPlaces, type Place, placeOfCaret } from './editor/place';
import type { RichEditorHandle } from './editor/RichEditor';

/**
 * Attaches one file to the draft and resolves with the attachment's path. Data that isn't on disk gets the suggested
 * name as its path. `place` is where the user has attached it, unless the composer now shows another draft. If this
 * rejects, the error's message is shown to the user.
 */
export type AttachFile = (file: File, suggestedName: string, place?: Place) => Promise<string | undefined>;

/** Files that are being attached, or one attached file that the prompt doesn't mention yet. */
interface Arrival {
  draftKey: string;
  /** Where in the draft the user has attached them. */
  place: Place;
  /** Undefined while they are being attached. */
  path?: string;
}

/**
 * How many batches are being attached to each draft. If the user leaves a composer and returns, another one shows the
 * draft, and must wait for them too.
 */
const useBatchCounts = create<Readonly<Record<string, number>>>()(() => ({}));
const countBatch = (draftKey: string, change: 1 | -1): void =>
  useBatchCounts.setState((counts) => ({ [draftKey]: (counts[draftKey] ?? 0) + change }));

/**
 * The action of an Enter that was pressed while files were being attached. The prompt is sent once it is complete. If a
 * file can't be attached, the Enter is ignored.
 */
const earlyEnterRef: { current: ComposerAction | undefined } = { current: undefined };

export function useAttachFiles(
  editor: RefObject<RichEditorHandle | null>,
  draftKey: string,
  attachments: readonly FileAttachment[],
  onAttachFile: AttachFile | undefined,
) {
  const latest = useRef({ draftKey, attachments, onAttachFile });
  useLayoutEffect(() => {
    latest.current = { draftKey, attachments, onAttachFile };
  });
  const before = useRef<Promise<unknown>>(Promise.resolve());
  /** Of all drafts. */
  const [allArrivals, setArrivals] = useState<readonly Arrival[]>([]);
  const isAnyAwaited = useBatchCounts((counts) => (counts[draftKey] ?? 0) > 0);
  const isAttaching = isAnyAwaited || allArrivals.some(({ path }) => path === undefined);
  const arrivals = useMemo(
    () => allArrivals.filter((arrival) => arrival.draftKey === draftKey),
    [allArrivals, draftKey],
  );
  const pendingRefPaths = useMemo(
    () => new Map(arrivals.flatMap(({ path, place }) => (path === undefined ? [] : [[path, place]]))),
    [arrivals],
  );
  const onRefsInserted = useCallback(
    (settled: readonly string[]) =>
      setArrivals((all) =>
        all.filter((arrival) => arrival.draftKey !== draftKey || !arrival.path || !settled.includes(arrival.path)),
      ),
    [draftKey],
  );
  // A layout effect ends before the editor receives the text of another draft.
  useLayoutEffect(() => {
    if (arrivals.length === 0) return;
    const places = arrivals.map(({ place }) => place);
    return keepPlaces(editor.current!.getEditor(), places);
  }, [editor, arrivals]);

  /** Rejects at the first file that can't be attached. The files before it stay attached. */
  const attachFiles = useCallback(
    (files: readonly File[]): Promise<void> => {
      // The composer may show another draft before all files are attached.
      const { draftKey: draft, onAttachFile: attachFile } = latest.current;
      const batch: Arrival = { draftKey: draft, place: placeOfCaret(editor.current?.getEditor()) };
      const attachEach = async () => {
        const given: FileAttachment[] = [];
        for (const file of files) {
          const name = makeUniqueAttachmentPath(file.name || DEFAULT_PASTED_FILE_NAME, [
            ...latest.current.attachments,
            ...given,
          ]);
          given.push({ path: name });
          const path = await attachFile?.(file, name, latest.current.draftKey === draft ? batch.place : undefined);
          if (path !== undefined) setArrivals((all) => [...all, { ...batch, path }]);
        }
      };
      const attachAll = () =>
        attachEach().catch((error: unknown) => {
          earlyEnterRef.current = undefined;
          throw error;
        });
      setArrivals((all) => [...all, batch]);
      countBatch(draft, 1);
      const run = before.current.then(attachAll).finally(() => {
        setArrivals((all) => all.filter((arrival) => arrival !== batch));
        countBatch(draft, -1);
      });
      before.current = run.catch(() => {});
      return run;
    },
    [editor],
  );

  return { attachFiles, isAttaching, earlyEnterRef, pendingRefPaths, onRefsInserted };
}
