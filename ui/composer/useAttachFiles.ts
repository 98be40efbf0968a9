// Attaches files that were chosen, dropped or pasted, one at a time and each under a unique name.
import { type RefObject, useCallback, useLayoutEffect, useMemo, useRef } from 'react';
import { createStore, useStore } from 'zustand';
import type { ComposerAction } from '@/shared/constants/preferences';
import { DEFAULT_PASTED_FILE_NAME, type FileAttachment } from '@/shared/types/attachment';
import { makeUniqueAttachmentPath } from '@/shared/utils/attachments';
import { keepPlaces, type Place, placeOfCaret } from './editor/place';
import type { RichEditorHandle } from './editor/RichEditor';

/**
 * Attaches one file to the draft and resolves with the attachment's path. Data that isn't on disk gets the suggested
 * name as its path. `getPlace` returns where the user has attached it, or nothing if the composer now shows another
 * draft. If this rejects, the error's message is shown to the user.
 */
export type AttachFile = (
  file: File,
  suggestedName: string,
  getPlace: () => Place | undefined,
) => Promise<string | undefined>;

/** Files that are being attached, or one attached file that the prompt doesn't mention yet. */
interface Arrival {
  /** Where in the draft the user has attached them. */
  place: Place;
  /** Undefined while they are being attached. */
  path?: string;
}

/** The files that are on their way into a draft. */
class DraftFiles {
  readonly arrivals = createStore<readonly Arrival[]>(() => []);
  /**
   * The action of an Enter that was pressed while files were being attached. The prompt is sent once it is complete. If
   * a file can't be attached, the Enter is ignored.
   */
  readonly earlyEnterRef: { current?: ComposerAction } = {};
  /** The files of the composer to which the draft has moved. */
  successor?: DraftFiles;

  update(change: (arrivals: readonly Arrival[]) => readonly Arrival[]): void {
    this.arrivals.setState(change, true);
  }
}

/** If the user leaves a draft and returns, another composer shows it, and has to wait for the same files. */
const filesByDraft = new Map<string | undefined, DraftFiles>();

function filesOf(draftKey: string | undefined): DraftFiles {
  const files = filesByDraft.get(draftKey) ?? new DraftFiles();
  filesByDraft.set(draftKey, files);
  return files;
}

/** Call this when a draft moves to another composer, which then waits for the files that are still being attached. */
export function moveDraftFiles(fromKey: string, toKey: string): void {
  const [from, to] = [filesOf(fromKey), filesOf(toKey)];
  // The user may have opened that composer already, and attached something there.
  to.update((all) => [...from.arrivals.getState(), ...all]);
  from.successor = to;
  filesByDraft.delete(fromKey);
}

export function useAttachFiles(
  editor: RefObject<RichEditorHandle | null>,
  draftKey: string | undefined,
  attachments: readonly FileAttachment[],
  onAttachFile: AttachFile | undefined,
) {
  const draft = filesOf(draftKey);
  const latest = useRef({ draft, attachments, onAttachFile });
  useLayoutEffect(() => {
    latest.current = { draft, attachments, onAttachFile };
  });
  const before = useRef<Promise<unknown>>(Promise.resolve());
  const arrivals = useStore(draft.arrivals);
  const isAttaching = arrivals.some(({ path }) => path === undefined);
  const pendingRefPaths = useMemo(
    () => new Map(arrivals.flatMap(({ path, place }) => (path === undefined ? [] : [[path, place]]))),
    [arrivals],
  );
  const onRefsInserted = useCallback(
    (settled: readonly string[]) =>
      draft.update((all) => all.filter(({ path }) => path === undefined || !settled.includes(path))),
    [draft],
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
      const { draft: target, onAttachFile: attachFile } = latest.current;
      const targetFiles = () => target.successor ?? target;
      const batch: Arrival = { place: placeOfCaret(editor.current?.getEditor()) };
      const getPlace = () => (latest.current.draft === target ? batch.place : undefined);
      const attachEach = async () => {
        const given: FileAttachment[] = [];
        for (const file of files) {
          const name = makeUniqueAttachmentPath(file.name || DEFAULT_PASTED_FILE_NAME, [
            ...latest.current.attachments,
            ...given,
          ]);
          given.push({ path: name });
          const path = await attachFile?.(file, name, getPlace);
          if (path !== undefined) targetFiles().update((all) => [...all, { ...batch, path }]);
        }
      };
      const attachAll = () =>
        attachEach().catch((error: unknown) => {
          targetFiles().earlyEnterRef.current = undefined;
          throw error;
        });
      targetFiles().update((all) => [...all, batch]);
      const run = before.current
        .then(attachAll)
        .finally(() => targetFiles().update((all) => all.filter((arrival) => arrival !== batch)));
      before.current = run.catch(() => {});
      return run;
    },
    [editor],
  );

  return { attachFiles, isAttaching, earlyEnterRef: draft.earlyEnterRef, pendingRefPaths, onRefsInserted };
}
