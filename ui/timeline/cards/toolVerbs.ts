// How a card names a tool call, depending on the call's status.
import { todoToolTitle } from '@/shared/tools/todoTitles';
import { isTodoToolName, isToolName, TOOL_VERBS } from '@/shared/tools/toolNames';
import type { ToolCallState, ToolStateStatus } from '@/ui/foundation/session/types';

export const EXECUTE_NAMES: readonly string[] = ['execute', 'bash'];
export const EDIT_NAMES: readonly string[] = ['edit', 'write'];

const verbsOf = (name: string) => TOOL_VERBS[isToolName(name) ? name : 'other'];

/** A failed call is shown with the tool's plain name. */
function toolVerb(name: string, status: ToolStateStatus): string {
  const { label, running, done } = verbsOf(name);
  if (status === 'error') return label;
  return status === 'done' ? done : running;
}

export type TitledCall = Pick<ToolCallState, 'name' | 'ownName' | 'status' | 'args'>;

export const toolTitle = ({ name, ownName, status, args }: TitledCall): string =>
  isTodoToolName(name) ? todoToolTitle(name, status, args) : (ownName ?? toolVerb(name, status));

/**
 * What the agent is about to do. Only for the few tools whose input is so long that the agent needs a while to write
 * it.
 */
export const describeToolVerb = (name: string): string | undefined =>
  EXECUTE_NAMES.includes(name) || EDIT_NAMES.includes(name) ? verbsOf(name).running : undefined;
