// A typeahead: a trigger before the caret opens a list of suggestions, and the chosen one replaces the trigger as a
// chip.
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { $onUpdate, HISTORY_PUSH_TAG, type LexicalNode } from 'lexical';
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { $addSpacesAround } from '../insertAttached';
import { getRootTextContent } from '../promptText';
import { InlineObjectDropdown } from './InlineObjectDropdown';
import { $findTrigger, TriggerWatch, type Trigger } from './triggerMatch';
import type { InlineObjectItem } from './useInlineObjectDropdown';

interface InlineTextTriggerProps<T> {
  /** The list's accessible name. */
  label: string;
  trigger: Trigger;
  resolve(query: string): readonly InlineObjectItem<T>[];
  createNode(object: T): LexicalNode;
  isLoading?: boolean;
  /** Called with each query while the list is open, and with undefined when it closes. */
  onQueryChange?(query: string | undefined): void;
  /** Called with the prompt's text after a choice. */
  onChange?(text: string): void;
}

export function InlineTextTrigger<T>(props: InlineTextTriggerProps<T>) {
  const { label, trigger, resolve, createNode, isLoading, onQueryChange, onChange } = props;
  const [editor] = useLexicalComposerContext();
  const watch = useMemo(() => new TriggerWatch(editor, trigger), [editor, trigger]);
  const query = useSyncExternalStore(watch.subscribe, watch.getOpenMatch)?.query;
  useEffect(() => onQueryChange?.(query), [onQueryChange, query]);
  if (query === undefined) return null;

  const choose = ({ object }: InlineObjectItem<T>) =>
    editor.update(
      () => {
        $replaceTriggerWithNode(trigger, createNode(object));
        $onUpdate(() => onChange?.(editor.getEditorState().read(getRootTextContent)));
      },
      // A separate undo step, so that undoing the choice keeps the text around it.
      { tag: HISTORY_PUSH_TAG },
    );
  return (
    <InlineObjectDropdown
      label={label}
      items={resolve(query)}
      query={query}
      isLoading={isLoading}
      allowShiftEnter
      getAnchorRect={caretRect}
      onSelect={choose}
      onEscape={watch.dismiss}
      onLeave={watch.close}
    />
  );
}

function $replaceTriggerWithNode(trigger: Trigger, chip: LexicalNode): void {
  const found = $findTrigger(trigger);
  if (!found) return;
  const { match, node, offset } = found;
  node.select(match.start - offset, match.end - offset).insertNodes([chip]);
  $addSpacesAround(chip);
}

function caretRect(): DOMRect | undefined {
  const selection = window.getSelection();
  return selection?.rangeCount ? selection.getRangeAt(0).getClientRects()[0] : undefined;
}
