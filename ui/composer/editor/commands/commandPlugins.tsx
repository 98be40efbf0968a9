// Slash commands in the editor: "/" at the start suggests them, and activating a chip lets the user replace its
// command.
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { memo, useEffect, useLayoutEffect, useState } from 'react';
import { SKILL_COMMAND_PREFIX } from '@/shared/utils/skillCommands';
import type { InlineObjectActivation } from '../chips/InlineObjectNode';
import { useChipActivation } from '../chips/useChipActivation';
import { focusEditor, getRootTextContent } from '../promptText';
import { InlineObjectDropdown } from '../typeahead/InlineObjectDropdown';
import { InlineTextTrigger } from '../typeahead/InlineTextTrigger';
import type { Trigger } from '../typeahead/triggerMatch';
import { $replaceCommandChip, createCommandNode, registerCommandChips } from './commandChips';
import {
  detectCommandFromText,
  filterCommands,
  findValidCommand,
  isSkillQuery,
  toCommandItem,
  type Commands,
} from './commandTokens';

const NO_COMMANDS: Commands = [];

const COMMAND_TRIGGER: Trigger = { detect: detectCommandFromText, allowPosition: 'start-only' };

interface CommandsProps {
  /** Undefined while they are loading. */
  commands?: Commands;
}

export const CommandTriggerPlugin = memo(function CommandTriggerPlugin({
  commands = NO_COMMANDS,
  isLoading,
}: CommandsProps & { isLoading?: boolean }) {
  const [editor] = useLexicalComposerContext();
  return (
    <InlineTextTrigger
      label="Commands"
      trigger={COMMAND_TRIGGER}
      resolve={(query) => {
        // With a complete command, Enter sends the prompt.
        const isComplete = findValidCommand(editor.getEditorState().read(getRootTextContent), commands) !== undefined;
        return isComplete ? [] : filterCommands(commands, query).map(toCommandItem);
      }}
      createNode={createCommandNode}
      isLoading={isLoading}
    />
  );
});

export const CommandChipPlugin = memo(function CommandChipPlugin({ commands = NO_COMMANDS }: CommandsProps) {
  const [editor] = useLexicalComposerContext();
  const [replaced, setReplaced] = useState<InlineObjectActivation>();
  useLayoutEffect(() => registerCommandChips(editor, commands), [editor, commands]);
  useChipActivation(editor, 'command', (chip) =>
    setReplaced((open) => (open?.nodeKey === chip.nodeKey ? undefined : chip)),
  );
  if (!replaced) return null;
  return (
    <InlineObjectReplacementDropdown
      key={replaced.nodeKey}
      chip={replaced}
      commands={commands}
      onClose={() => setReplaced(undefined)}
    />
  );
});

interface ReplacementProps {
  chip: InlineObjectActivation;
  commands: Commands;
  onClose(): void;
}

function InlineObjectReplacementDropdown({ chip, commands, onClose }: ReplacementProps) {
  const [editor] = useLexicalComposerContext();
  const name = chip.payload.slice(1);
  const chipElement = () => editor.getElementByKey(chip.nodeKey);
  // The list receives its keys through the editor. If the chip kept the focus, it would handle Enter itself.
  useEffect(() => focusEditor(editor), [editor]);
  // If the user continues to type, the next Enter is meant to send the prompt.
  useEffect(() => editor.registerTextContentListener(onClose), [editor, onClose]);
  return (
    <InlineObjectDropdown
      label="Commands"
      items={filterCommands(commands, isSkillQuery(name) ? SKILL_COMMAND_PREFIX : '').map(toCommandItem)}
      selectedId={name}
      getAnchorRect={() => chipElement()?.getBoundingClientRect()}
      onSelect={({ object }) => {
        editor.update(() => $replaceCommandChip(chip.nodeKey, object));
        onClose();
      }}
      onEscape={onClose}
      // A click on the chip itself activates it again, which closes the list.
      onLeave={(target) => chipElement()?.contains(target) || onClose()}
    />
  );
}
