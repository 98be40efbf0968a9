// Finds a trigger, such as "@rea", in the text before the caret, and tracks it while the user types.
import { $getRoot, $getSelection, $isRangeSelection, $isTextNode, type LexicalEditor, type TextNode } from 'lexical';
import { getNodeOffsetInRoot, isEditorFocused } from '../promptText';

/** The chosen item replaces the text from `start` to `end`. */
export interface TriggerMatch {
  start: number;
  end: number;
  query: string;
}

export interface Trigger {
  /** Receives only the text node that contains the caret, so that a chip's payload never triggers anything. */
  detect(text: string, caret: number): TriggerMatch | undefined;
  allowPosition: 'start-only' | 'anywhere';
}

/** Part of a word that a trigger can't follow. Thai, Chinese and Japanese have no spaces between words. */
const CONTINUED = /[^\s\u0E00-\u0E7F\u2E80-\uFFFF]/;

/**
 * Returns the trigger before the caret, with positions in the whole prompt, and the text node that contains it with the
 * node's offset.
 */
export function $findTrigger(trigger: Trigger): { match: TriggerMatch; node: TextNode; offset: number } | undefined {
  const selection = $getSelection();
  if (!$isRangeSelection(selection) || !selection.isCollapsed()) return undefined;
  const node = selection.anchor.getNode();
  if (!$isTextNode(node)) return undefined;
  const found = trigger.detect(node.getTextContent(), selection.anchor.offset);
  if (!found) return undefined;
  const offset = getNodeOffsetInRoot(node);
  const start = offset + found.start;
  if (trigger.allowPosition === 'start-only' && start > 0) return undefined;
  const prompt = $getRoot().getTextContent();
  if (CONTINUED.test(prompt.charAt(start - 1))) return undefined;
  return { match: { start, end: offset + found.end, query: found.query }, node, offset };
}

const isSameTriggerMatch = (a: TriggerMatch | undefined, b: TriggerMatch | undefined): boolean =>
  a !== undefined && a.start === b?.start && a.end === b.end && a.query === b.query;

/**
 * Tracks the match whose list is open. Subscribers aren't notified about typing that triggers nothing, so nothing
 * renders again.
 */
export class TriggerWatch {
  #open: TriggerMatch | undefined;
  #dismissed: TriggerMatch | undefined;
  #notify = () => {};

  constructor(
    private readonly editor: LexicalEditor,
    private readonly trigger: Trigger,
  ) {}

  getOpenMatch = (): TriggerMatch | undefined => this.#open;

  subscribe = (notify: () => void): (() => void) => {
    this.#notify = notify;
    return this.editor.registerUpdateListener(({ editorState }) => {
      const match = editorState.read(() => $findTrigger(this.trigger)?.match, { editor: this.editor });
      if (!isSameTriggerMatch(match, this.#dismissed)) this.#dismissed = undefined;
      this.#show(match && !this.#dismissed && isEditorFocused(this.editor) ? match : undefined);
    });
  };

  /** Closes the list until the editor's next update. */
  close = (): void => this.#show(undefined);

  /** Closes the list until the match changes. */
  dismiss = (): void => {
    this.#dismissed = this.#open;
    this.close();
  };

  #show(match: TriggerMatch | undefined): void {
    if (match === this.#open || isSameTriggerMatch(match, this.#open)) return;
    this.#open = match;
    this.#notify();
  }
}
