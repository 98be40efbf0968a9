// Lets a plugin handle the activation of chips of one type.
import type { LexicalEditor } from 'lexical';
import { useEffect, useEffectEvent } from 'react';
import { CHIP_PRIORITY } from '../plainText';
import { OPEN_INLINE_OBJECT_REPLACEMENT_COMMAND, type InlineObjectActivation } from './InlineObjectNode';

export function useChipActivation(
  editor: LexicalEditor,
  objectType: InlineObjectActivation['objectType'],
  onActivate: (chip: InlineObjectActivation) => void,
): void {
  const handle = useEffectEvent((chip: InlineObjectActivation) => {
    if (chip.objectType !== objectType) return false;
    onActivate(chip);
    return true;
  });
  useEffect(
    () => editor.registerCommand(OPEN_INLINE_OBJECT_REPLACEMENT_COMMAND, (chip) => handle(chip), CHIP_PRIORITY),
    [editor],
  );
}
