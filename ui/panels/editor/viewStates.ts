// The scroll position and selection in each diff, kept while its row isn't mounted.
import type { editor } from 'monaco-editor/editor';
import { boundedLruInsert } from './boundedLru';

const PRESERVED_STATE_MAX = 200;

export const preservedViewStates = new Map<string, editor.IDiffEditorViewState>();

export function savePreservedViewState(key: string | undefined, state: editor.IDiffEditorViewState | null): void {
  if (key && state) boundedLruInsert(preservedViewStates, key, state, PRESERVED_STATE_MAX);
}
