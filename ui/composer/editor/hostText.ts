// Keeps the text in the editor in sync with its host, the component that renders it. The host is notified of every
// change made in the editor, but not of text that it has set itself. If the host only passes back the text that the
// editor reported, nothing changes, because the caret would jump.
import {
  $createRangeSelectionFromDom,
  $getSelection,
  $isRangeSelection,
  $setSelection,
  CLEAR_HISTORY_COMMAND,
  HISTORY_MERGE_TAG,
  type LexicalEditor,
  SKIP_DOM_SELECTION_TAG,
} from 'lexical';
import { renumberImageReferenceTags } from '@/shared/utils/imageReferences';
import {
  $selectOffset,
  $setRootText,
  getRootTextContent,
  getSelectionAnchorOffsetInRoot,
  isEditorFocused,
} from './promptText';

/** Marks updates that set the host's text. */
export const CONTROLLED_VALUE_TAG = 'controlled-value';

/** Adds a change to the last undo step, without moving the focus or the selection. */
export function updateWithoutUndoStep(editor: LexicalEditor, change: () => void): void {
  // First commits what the user has just typed, because that must not get the same tags.
  editor.read(() => {});
  const isFocused = isEditorFocused(editor);
  editor.update(
    () => {
      if (isFocused) $catchUpWithSelection(editor);
      change();
    },
    { tag: isFocused ? HISTORY_MERGE_TAG : [HISTORY_MERGE_TAG, SKIP_DOM_SELECTION_TAG], discrete: true },
  );
}

/** The browser reports a moved selection with a delay. An update in between would restore the previous selection. */
export function $catchUpWithSelection(editor: LexicalEditor): void {
  const known = $getSelection();
  const shown = $createRangeSelectionFromDom(window.getSelection(), editor);
  if ($isRangeSelection(known) && shown && !shown.is(known)) $setSelection(shown);
}

export class HostText {
  /** The last text that came from the host. */
  #seen: string;
  /** Text that arrived during the composition of characters, which a change of the document would interrupt. */
  #held: { value: string; typed: string } | undefined;
  #report: (text: string) => void = () => {};

  constructor(
    private readonly editor: LexicalEditor,
    value: string,
  ) {
    this.#seen = value;
  }

  /** Call this with the host's text whenever it changes. */
  accept(value: string): void {
    if (value === this.#seen) return;
    this.#seen = value;
    const typed = this.#text();
    if (value === typed) return;
    if (this.editor.isComposing()) this.#held = { value, typed: this.#held?.typed ?? typed };
    else this.#replace(value);
  }

  /** Reports every change made in the editor, until the returned function is called. */
  listen(report: (text: string) => void): () => void {
    this.#report = report;
    const stopReporting = this.editor.registerUpdateListener(({ dirtyElements, dirtyLeaves, tags }) => {
      const isChange = dirtyElements.size > 0 || dirtyLeaves.size > 0;
      if (isChange && !this.#held && !tags.has(CONTROLLED_VALUE_TAG)) this.#report(this.#text());
    });
    // The editor itself only ends the composition after this event.
    const settleSoon = () => void setTimeout(() => this.#settle());
    const stopWatching = this.editor.registerRootListener((root, before) => {
      before?.removeEventListener('compositionend', settleSoon);
      root?.addEventListener('compositionend', settleSoon);
    });
    return () => {
      stopReporting();
      stopWatching();
    };
  }

  #settle(): void {
    if (!this.#held || this.editor.isComposing()) return;
    const { value, typed } = this.#held;
    this.#held = undefined;
    const text = withTyped(value, typed, this.#text());
    this.#replace(text);
    if (text !== value) this.#report(text);
  }

  #replace(value: string): void {
    // Undo doesn't go back beyond the new text.
    this.editor.dispatchCommand(CLEAR_HISTORY_COMMAND, undefined);
    const tag = [CONTROLLED_VALUE_TAG, HISTORY_MERGE_TAG];
    // Setting the caret would take the focus from the element where the user is typing.
    if (!isEditorFocused(this.editor)) tag.push(SKIP_DOM_SELECTION_TAG);
    this.editor.update(() => $takeHostText(value), { tag, discrete: true });
  }

  #text(): string {
    return this.editor.getEditorState().read(getRootTextContent);
  }
}

const withoutImageNumbers = (text: string): string => renumberImageReferenceTags(text, () => 1);

/**
 * If a returned prompt is inserted before what the user has typed since, the caret keeps its place in the typed text.
 */
function $takeHostText(value: string): void {
  const typed = getRootTextContent();
  const selection = $getSelection();
  const continuesTyping = typed !== '' && withoutImageNumbers(value).endsWith(withoutImageNumbers(typed));
  if (!continuesTyping || !$isRangeSelection(selection)) return $setRootText(value);
  const caret = getSelectionAnchorOffsetInRoot(selection) + value.length - typed.length;
  $setRootText(value);
  $selectOffset(caret);
}

/**
 * Combines the host's new text with what the user has typed since it was set. In that time, the text in the editor
 * changed from `before` to `now`.
 */
export function withTyped(value: string, before: string, now: string): string {
  if (now === before) return value;
  if (value === '') return now.startsWith(before) ? now.slice(before.length) : now;
  if (before !== '' && value.endsWith(before)) return value.slice(0, -before.length) + now;
  return `${value}\n${now}`;
}
