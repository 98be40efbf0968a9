// What a card calls a tool call, by how far it is.
import { isTodoStatus, isTodoToolName, isToolName, TOOL_VERBS, type TodoStatus, type TodoToolName } from '@/shared/tools/toolNames';
import type { ToolCallState, ToolCallStatus } from '@/ui/foundation/session/types';

const verbsOf = (name: string) => TOOL_VERBS[isToolName(name) ? name : 'other'];

/** A failed call has its plain name. */
export function toolVerb(name: string, status: ToolCallStatus): string {
  const { label, running, done } = verbsOf(name);
  if (status === 'error') return label;
  return status === 'done' ? done : running;
}

const TOLD_WHILE_PENDING = ['write', 'edit', 'bash', 'execute'];

/** For the few tools whose input takes the agent a while to write: what it is about to do. */
export const describeToolVerb = (name: string): string | undefined =>
  TOLD_WHILE_PENDING.includes(name) ? verbsOf(name).running : undefined;

const MARK_VERBS: Record<TodoStatus, readonly [running: string, done: string]> = {
  pending: ['Resetting', 'Reset'],
  in_progress: ['Starting', 'Started'],
  completed: ['Completing', 'Completed'],
  blocked: ['Blocking', 'Blocked'],
};

const quoted = (content: string): string => `'${content.replaceAll("'", '’')}'`;
const tasks = (count: number): string => `${count} ${count === 1 ? 'task' : 'tasks'}`;

/** A todo tool's title, with its tasks; nothing when the arguments don't say enough. */
function readTodoTitle(name: TodoToolName, isDone: boolean, args: Record<string, unknown>): string | undefined {
  const say = (running: string, done: string) => (isDone ? done : running);
  const { todos, content, status } = args;
  switch (name) {
    case 'create_todos':
      if (!Array.isArray(todos)) return undefined;
      if (todos.length === 0) return say('Creating tasks', 'Cleared tasks');
      return `${say('Creating', 'Created')} ${tasks(todos.length)}`;
    case 'update_todos':
      return Array.isArray(todos) ? `${say('Updating', 'Updated')} ${tasks(todos.length)}` : undefined;
    case 'add_todo':
      return typeof content === 'string' ? `${say('Adding', 'Added')} ${quoted(content)} task` : undefined;
    case 'mark_todo': {
      if (!isTodoStatus(status)) return undefined;
      const verbs = MARK_VERBS[status];
      return typeof content === 'string' ? `${say(...verbs)} ${quoted(content)} task` : say('Updating task list', 'Updated task list');
    }
    case 'clear_todos':
      return say('Clearing tasks', 'Cleared tasks');
    case 'confirm_todos':
      return say('Confirming tasks', 'Confirmed tasks');
  }
}

export function toolTitle({ name, status, args }: Pick<ToolCallState, 'name' | 'status' | 'args'>): string {
  const todoTitle = isTodoToolName(name) && status !== 'error' ? readTodoTitle(name, status === 'done', args) : undefined;
  return todoTitle ?? toolVerb(name, status);
}
