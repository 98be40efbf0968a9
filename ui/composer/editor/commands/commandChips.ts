// Keeps the start of a prompt in sync with the known commands: a known command is shown as a chip, an unknown one as
// text.
import {
  $addUpdateTag,
  $createTextNode,
  $getNodeByKey,
  $getRoot,
  $getSelection,
  $hasUpdateTag,
  $isElementNode,
  $isRangeSelection,
  $isTextNode,
  $nodesOfType,
  RootNode,
  type LexicalEditor,
  type NodeKey,
  type TextNode,
} from 'lexical';
import type { AvailableCommand } from '@/shared/types/capabilities';
import { $createInlineObjectNode, $isCommandChip, InlineObjectNode } from '../chips/InlineObjectNode';
import { CONTROLLED_VALUE_TAG, updateWithoutUndoStep } from '../hostText';
import { getRootTextContent, getSelectionAnchorOffsetInRoot, insertSpaceAfterNodeAndSelect } from '../promptText';
import { COMMAND_TOKEN_REGEX, findValidCommand, isSkillQuery, type Commands } from './commandTokens';

function getCommandIcon({ name }: AvailableCommand): string {
  if (isSkillQuery(name)) return 'skill';
  return name === 'bug' || name === 'compact' ? name : 'command';
}

export const createCommandNode = (command: AvailableCommand): InlineObjectNode =>
  $createInlineObjectNode({
    objectType: 'command',
    payload: `/${command.name}`,
    displayLabel: command.name,
    icon: getCommandIcon(command),
  });

/** The text at the start of the prompt, ignoring islands before it. */
function $leadingText(): TextNode | undefined {
  const paragraph = $getRoot().getFirstChild();
  let node = $isElementNode(paragraph) ? paragraph.getFirstChild() : null;
  while (node?.getTextContentSize() === 0) node = node.getNextSibling();
  return $isTextNode(node) ? node : undefined;
}

function $caretOffset(): number {
  const selection = $getSelection();
  return $isRangeSelection(selection) ? getSelectionAnchorOffsetInRoot(selection) : getRootTextContent().length;
}

/**
 * Turns a known command at the start of the prompt into a chip. If the caret is in the command, it moves after the chip.
 */
function $chipLeadingCommand(commands: Commands): void {
  const text = $leadingText();
  if (!text || text.isComposing()) return;
  const token = COMMAND_TOKEN_REGEX.exec(text.getTextContent())?.[0];
  const command = token && findValidCommand(token, commands);
  if (!command) return;
  // The user may still be typing the name of another command, such as "/review-pr".
  const isStartOf = ({ name }: AvailableCommand) => name !== command.name && `/${name}`.startsWith(token);
  if (getRootTextContent() === token && commands.some(isStartOf)) return;
  // The host wouldn't notice the added slash, and would send plain text although a command is shown.
  if (!token.startsWith('/') && $hasUpdateTag(CONTROLLED_VALUE_TAG)) return;
  const movesCaret = $caretOffset() <= token.length;
  const chip = text.splitText(token.length)[0]!.replace(createCommandNode(command));
  if (movesCaret) insertSpaceAfterNodeAndSelect(chip);
}

function $unchipUnknownCommands(commands: Commands): void {
  for (const chip of $nodesOfType(InlineObjectNode)) {
    if ($isCommandChip(chip) && !findValidCommand(chip.getPayload(), commands)) {
      chip.replace($createTextNode(chip.getPayload()));
    }
  }
}

/**
 * Adapts the prompt to a list of commands without reporting an edit. Keeps it in sync until the returned function is
 * called.
 */
export function registerCommandChips(editor: LexicalEditor, commands: Commands): () => void {
  let unregister = () => {};
  updateWithoutUndoStep(editor, () => {
    $addUpdateTag(CONTROLLED_VALUE_TAG);
    if (!editor.isComposing()) $unchipUnknownCommands(commands);
    $chipLeadingCommand(commands);
    unregister = editor.registerNodeTransform(RootNode, () => $chipLeadingCommand(commands));
  });
  return () => unregister();
}

export function $replaceCommandChip(nodeKey: NodeKey, command: AvailableCommand): void {
  const chip = $getNodeByKey(nodeKey);
  if (!$isCommandChip(chip) || chip.getPayload() === `/${command.name}`) return;
  insertSpaceAfterNodeAndSelect(chip.replace(createCommandNode(command)));
}
