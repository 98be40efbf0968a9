// Keeps the editor's text and its host's the same. The host gets every change that is made in the editor; what the host
// itself has set is never told back to it, and a text that only comes back changes nothing, or the caret would jump.
import {
  $addUpdateTag,
  $createRangeSelectionFromDom,
  $getRoot,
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

/** Marks updates that put the host's text into the editor. */
export const CONTROLLED_VALUE_TAG = 'controlled-value';
/** Marks those among them that only put something ahead of what the user is writing. */
export const KEEPS_CARET_TAG = 'keeps-caret';

/** A change that is part of the last undo step, and leaves the focus and the selection where they are. */
export function updateInPassing(editor: LexicalEditor, change: () => void): void {
  // Commits what the user has just typed, which must not share the tags.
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

/** The browser tells of a moved selection a moment later; an update in between would put the old one back. */
function $catchUpWithSelection(editor: LexicalEditor): void {
  const known = $getSelection();
  const shown = $createRangeSelectionFromDom(window.getSelection(), editor);
  if ($isRangeSelection(known) && shown && !shown.is(known)) $setSelection(shown);
}

export class HostText {
  /** The last text that came from the host. */
  #seen: string;
  /** Came while characters were being composed, which a change of the document would cut off. */
  #held: { value: string; typed: string } | undefined;
  #report: (text: string) => void = () => {};

  constructor(
    private readonly editor: LexicalEditor,
    value: string,
  ) {
    this.#seen = value;
  }

  /** The host's text, at each of its changes. */
  accept(value: string): void {
    if (value === this.#seen) return;
    this.#seen = value;
    const typed = this.#text();
    if (value === typed) return;
    if (this.editor.isComposing()) this.#held = { value, typed: this.#held?.typed ?? typed };
    else this.#replace(value);
  }

  /** Reports every text that is made in the editor, until the returned function is called. */
  listen(report: (text: string) => void): () => void {
    this.#report = report;
    const stopReporting = this.editor.registerUpdateListener(({ dirtyElements, dirtyLeaves, tags }) => {
      const isChange = dirtyElements.size > 0 || dirtyLeaves.size > 0;
      if (isChange && !this.#held && !tags.has(CONTROLLED_VALUE_TAG)) this.#report(this.#text());
    });
    // The editor itself ends the composition after this event.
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
    // Undoing goes back to the new text and no further.
    this.editor.dispatchCommand(CLEAR_HISTORY_COMMAND, undefined);
    const tag = [CONTROLLED_VALUE_TAG, HISTORY_MERGE_TAG];
    // Setting the caret would take the focus from wherever the user is typing.
    if (!isEditorFocused(this.editor)) tag.push(SKIP_DOM_SELECTION_TAG);
    this.editor.update(() => $takeHostText(value), { tag, discrete: true });
  }

  #text(): string {
    return this.editor.getEditorState().read(getRootTextContent);
  }
}

const withoutImageNumbers = (text: string): string => renumberImageReferenceTags(text, () => 1);

/** A prompt that comes back stands ahead of what was typed since, and the user types on where they were. */
function $takeHostText(value: string): void {
  const typed = getRootTextContent();
  const selection = $getSelection();
  const typesOn = typed !== '' && withoutImageNumbers(value).endsWith(withoutImageNumbers(typed));
  if (!typesOn || !$isRangeSelection(selection)) return $setRootText(value);
  const caret = getSelectionAnchorOffsetInRoot(selection) + value.length - typed.length;
  const trailingLineBreaks = $getRoot().getTextContent().slice(typed.length);
  $setRootText(value + trailingLineBreaks);
  $selectOffset(caret);
  $addUpdateTag(KEEPS_CARET_TAG);
}

/** The host's new text with what was typed on, from `before` to `now`, since the host made it. */
export function withTyped(value: string, before: string, now: string): string {
  if (now === before) return value;
  if (value === '') return now.startsWith(before) ? now.slice(before.length) : now;
  if (before !== '' && value.endsWith(before)) return value.slice(0, -before.length) + now;
  return `${value}\n${now}`;
}
