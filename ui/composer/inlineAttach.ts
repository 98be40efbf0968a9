// In the first prompt of a new session, a file on disk is mentioned by its path, so that the agent reads it itself.
import type { RefObject } from 'react';
import { isSupportedImagePath } from '@/shared/utils/attachments';
import { relativizeToRoot } from '@/shared/utils/filePaths';
import { ipc } from '@/ui/foundation/ipc';
import { insertFileChipIntoEditor } from './editor/fileMentions';
import type { Place } from './editor/place';
import type { RichEditorHandle, SuggestionOptions } from './editor/RichEditor';
import type { AttachFile } from './useAttachFiles';

type EditorRef = RefObject<RichEditorHandle | null>;

async function insertChipIfInlineAttachable(
  file: File,
  editorRef: EditorRef,
  { fileSearchCwd, filePrefix }: SuggestionOptions,
  getPlace: () => Place | undefined,
): Promise<boolean> {
  if (isSupportedImagePath(file.name)) return false;
  const path = await ipc.getPathForFile(file);
  const place = getPlace();
  if (!path || !place || !editorRef.current) return false;
  const relative = relativizeToRoot(path, fileSearchCwd);
  const mentioned = relative === path ? path : `${filePrefix}${relative}`;
  insertFileChipIntoEditor(editorRef.current.getEditor(), mentioned, place);
  return true;
}

/** Images, data that isn't on disk, and files for a draft that is no longer shown are passed to `onFallback`. */
export const makeInlineAttachHandler =
  (editorRef: EditorRef, options: SuggestionOptions, onFallback: AttachFile): AttachFile =>
  async (file, suggestedName, getPlace) =>
    (await insertChipIfInlineAttachable(file, editorRef, options, getPlace))
      ? undefined
      : onFallback(file, suggestedName, getPlace);
