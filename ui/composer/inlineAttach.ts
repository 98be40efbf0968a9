// In the first prompt of a new session, a file on disk is mentioned by its path, so that the agent reads it itself.
import type { RefObject } from 'react';
import { isSupportedImagePath } from '@/shared/utils/attachments';
import { relativizeToRoot } from '@/shared/utils/filePaths';
import { ipc } from '@/ui/foundation/ipc';
import type { Arrival } from '@/ui/foundation/session/types';
import { stageFile } from './attachFiles';
import { mentionAttachedFile } from './editor/fileMentions';
import type { RichEditorHandle, SuggestionOptions } from './editor/RichEditor';

/** Stores images, data that isn't on disk, and files for a draft that is no longer shown. */
export async function mentionOrStage(
  file: File,
  id: string,
  editorRef: RefObject<RichEditorHandle | null>,
  { fileSearchCwd, filePrefix }: SuggestionOptions,
): Promise<Arrival> {
  if (isSupportedImagePath(file.name)) return stageFile(file, false);
  const path = await ipc.getPathForFile(file);
  const relative = relativizeToRoot(path, fileSearchCwd);
  const mentioned = relative === path ? path : `${filePrefix}${relative}`;
  const isMentioned = editorRef.current && mentionAttachedFile(editorRef.current.getEditor(), id, mentioned);
  return isMentioned ? 'mentioned' : stageFile(file, false);
}
