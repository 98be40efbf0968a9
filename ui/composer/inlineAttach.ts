// In the first prompt of a new session, a file on disk is mentioned by its path, so that the agent reads it itself.
import type { RefObject } from 'react';
import { isSupportedImagePath } from '@/shared/utils/attachments';
import { relativizeToRoot } from '@/shared/utils/filePaths';
import { ipc } from '@/ui/foundation/ipc';
import type { AttachFile } from './attachFiles';
import { insertFileChipIntoEditor } from './editor/fileMentions';
import type { RichEditorHandle, SuggestionOptions } from './editor/RichEditor';

type EditorRef = RefObject<RichEditorHandle | null>;

async function insertChipIfInlineAttachable(
  file: File,
  id: string,
  editorRef: EditorRef,
  { fileSearchCwd, filePrefix }: SuggestionOptions,
): Promise<boolean> {
  if (isSupportedImagePath(file.name)) return false;
  const path = await ipc.getPathForFile(file);
  if (!editorRef.current) return false;
  const relative = relativizeToRoot(path, fileSearchCwd);
  const mentioned = relative === path ? path : `${filePrefix}${relative}`;
  return insertFileChipIntoEditor(editorRef.current.getEditor(), id, mentioned);
}

/** Images, data that isn't on disk, and files for a draft that is no longer shown are passed to `onFallback`. */
export const makeInlineAttachHandler =
  (editorRef: EditorRef, options: SuggestionOptions, onFallback: AttachFile): AttachFile =>
  async (file, suggestedName, id) =>
    (await insertChipIfInlineAttachable(file, id, editorRef, options))
      ? 'mentioned'
      : onFallback(file, suggestedName, id);
