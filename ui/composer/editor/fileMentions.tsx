// Files that a prompt mentions by their path: "@" suggests them, and each is shown as a chip.
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { $addUpdateTag, type EditorState, HISTORY_PUSH_TAG, KEY_ENTER_COMMAND, type LexicalEditor } from 'lexical';
import { memo, useEffect, useRef, useState } from 'react';
import { fileBaseName, isAbsolutePath, relativizeToRoot, toAbsolutePath } from '@/shared/utils/filePaths';
import { normalizeSearchText } from '@/shared/utils/searchText';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { $getChips } from './chips/attachmentNodes';
import { fileIconKey, renderFileIcon } from './chips/icons';
import { $createInlineObjectNode, InlineObjectNode } from './chips/InlineObjectNode';
import { useChipActivation } from './chips/useChipActivation';
import { updateWithoutUndoStep } from './hostText';
import { $addSpacesAround } from './insertAttached';
import { DROPDOWN_PRIORITY } from './plainText';
import { InlineTextTrigger } from './typeahead/InlineTextTrigger';
import type { Trigger, TriggerMatch } from './typeahead/triggerMatch';

const DEFAULT_DEBOUNCE_MS = 150;

function detectMention(text: string, caret: number): TriggerMatch | undefined {
  // Japanese input methods write "＠".
  const query = /[@＠]([^\s@＠]*)$/.exec(text.slice(0, caret))?.[1];
  return query === undefined ? undefined : { start: caret - query.length - 1, end: caret, query };
}

const MENTION_TRIGGER: Trigger = { detect: detectMention, allowPosition: 'anywhere' };

function createFileChipNode(path: string): InlineObjectNode {
  const label = fileBaseName(path);
  return $createInlineObjectNode({
    objectType: 'file',
    payload: path,
    displayLabel: label,
    icon: fileIconKey(path),
    ariaLabel: `Open file ${label}`,
  });
}

const $getFileChips = () => $getChips().filter((chip) => chip.getObjectType() === 'file');

/**
 * Updates the chips' paths when the agent's folder changes, for example because the user turned the worktree on or off.
 */
function useFilePrefix(editor: LexicalEditor, prefix: string): void {
  const before = useRef(prefix);
  useEffect(() => {
    const old = before.current;
    before.current = prefix;
    if (old === prefix) return;
    updateWithoutUndoStep(editor, () => {
      for (const chip of $getFileChips()) {
        const path = chip.getPayload();
        if (isAbsolutePath(path) || !path.startsWith(old)) continue;
        chip.setPayload(prefix + path.slice(old.length));
      }
    });
  }, [editor, prefix]);
}

/**
 * Mentions files by their absolute paths if the agent's folder will lack them, because it begins with a commit without
 * them. After another branch was chosen, the agent must not change the user's own copy of a file that it has itself.
 */
function useMissingFiles(editor: LexicalEditor, cwd: string | undefined, prefix: string, baseRef?: string): void {
  useEffect(() => {
    if (!cwd || baseRef === undefined) return;
    const check = async (path: string) => {
      const file = isAbsolutePath(path) ? relativizeToRoot(path, cwd) : path.slice(prefix.length);
      if (isAbsolutePath(file)) return;
      const isMissing = await ipc.gitLacksFile(cwd, baseRef, file).catch(() => false);
      const right = isMissing ? toAbsolutePath(cwd, file) : prefix + file;
      if (right === path) return;
      updateWithoutUndoStep(editor, () => {
        for (const chip of $getFileChips()) if (chip.getPayload() === path) chip.setPayload(right);
      });
    };
    // This is also called for the chips that are already there.
    return editor.registerMutationListener(InlineObjectNode, () => {
      const paths = editor.read(() => $getFileChips().map((chip) => chip.getPayload()));
      for (const path of new Set(paths)) if (isAbsolutePath(path) || path.startsWith(prefix)) void check(path);
    });
  }, [editor, cwd, prefix, baseRef]);
}

/** The names of mentioned files that aren't in the agent's folder. */
export const $getOutsideFiles = (): string[] =>
  $getFileChips()
    .filter((chip) => isAbsolutePath(chip.getPayload()))
    .map((chip) => fileBaseName(chip.getPayload()));

/**
 * Mentions an attached file where its island is. The island disappears with the attachment. A file without a path can't be
 * mentioned, so its island moves to the end, like any other. Returns whether the file is mentioned. If the editor shows
 * another draft, it isn't.
 */
export function insertFileChipIntoEditor(editor: LexicalEditor, attachmentId: string, path: string): boolean {
  const island = editor.read(() => $getChips().find((chip) => chip.getAttachmentId() === attachmentId));
  if (!island) return false;
  // The user may be typing somewhere else by now, so the focus must not move.
  updateWithoutUndoStep(editor, () => {
    $addUpdateTag(HISTORY_PUSH_TAG);
    if (path) $addSpacesAround(island.insertAfter(createFileChipNode(path)));
    else island.remove();
  });
  return path !== '';
}

/** The results of the latest search in the folder. They stay while the next search is running, and if it fails. */
function useFoundFiles(query: string | undefined, cwd: string | undefined) {
  const [found, setFound] = useState({ cwd, query: '', search: 0, paths: [] as readonly string[] });
  const searches = useRef(0);
  useEffect(() => {
    if (query === undefined) return;
    const find = async () => {
      const search = ++searches.current;
      const paths = await ipc.searchFiles(query, cwd).catch((error: unknown) => {
        console.warn('[FileMentionPlugin] search failed:', loggableError(error));
      });
      setFound((known) => {
        if (known.search > search) return known;
        return { cwd, query, search, paths: paths ?? (known.cwd === cwd ? known.paths : []) };
      });
    };
    if (query === '') return void find();
    const timer = setTimeout(find, DEFAULT_DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [query, cwd]);
  const isCurrent = found.cwd === cwd;
  return {
    paths: isCurrent ? found.paths : [],
    isSearching: query !== undefined && !(isCurrent && found.query === query),
  };
}

/**
 * Somebody who knows a file's name presses Enter before the list appears, and would send half a prompt. Enter therefore
 * waits for the search, unless it is pressed again.
 */
function useEnterAfterSearch(editor: LexicalEditor, isSearching: boolean): void {
  const waiting = useRef<{ event: KeyboardEvent | null; text: EditorState }>(undefined);
  useEffect(() => {
    if (!isSearching) {
      const pressed = waiting.current;
      waiting.current = undefined;
      // The user may have typed on.
      if (pressed?.text === editor.getEditorState()) editor.dispatchCommand(KEY_ENTER_COMMAND, pressed.event);
      return undefined;
    }
    const wait = (event: KeyboardEvent | null) => {
      const text = editor.getEditorState();
      if (event?.shiftKey || waiting.current?.text === text) return false;
      event?.preventDefault();
      waiting.current = { event, text };
      return true;
    };
    return editor.registerCommand(KEY_ENTER_COMMAND, wait, DROPDOWN_PRIORITY);
  }, [editor, isSearching]);
}

interface FileMentionPluginProps {
  cwd?: string;
  prefix?: string;
  baseRef?: string;
  onChange?(text: string): void;
}

export const FileMentionPlugin = memo(function FileMentionPlugin({
  cwd,
  prefix = '',
  baseRef,
  onChange,
}: FileMentionPluginProps) {
  const [editor] = useLexicalComposerContext();
  useFilePrefix(editor, prefix);
  useMissingFiles(editor, cwd, prefix, baseRef);
  const [query, setQuery] = useState<string>();
  const { paths, isSearching } = useFoundFiles(query, cwd);
  useEnterAfterSearch(editor, isSearching);
  const resolve = (typed: string) =>
    paths
      .filter((path) => normalizeSearchText(path).includes(normalizeSearchText(typed)))
      .map((path) => ({ id: path, label: path, object: path, icon: renderFileIcon(fileIconKey(path), 'size-3.5') }));
  return (
    <InlineTextTrigger
      label="Files"
      trigger={MENTION_TRIGGER}
      resolve={resolve}
      createNode={(path) => createFileChipNode(prefix + path)}
      onQueryChange={setQuery}
      onChange={onChange}
    />
  );
});

export function FileChipPlugin({ onClick }: { onClick?(path: string): void }): null {
  const [editor] = useLexicalComposerContext();
  useChipActivation(editor, 'file', ({ payload }) => onClick?.(payload));
  return null;
}
