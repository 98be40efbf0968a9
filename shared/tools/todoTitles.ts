// Titles of the todo tools. They contain the number of tasks, or quote the task.
import { counted } from '@/shared/utils/plural';
import { isRecord } from '@/shared/utils/unknownValues';
import { isTodoStatus, TOOL_LABELS, type TodoStatus, type TodoToolName } from './toolNames';

/** Verbs for the effect of `mark_todo`, by the status that it sets. */
export const STATUS_VERB: Readonly<Record<TodoStatus, readonly [running: string, done: string]>> = {
  pending: ['Resetting', 'Reset'],
  in_progress: ['Starting', 'Started'],
  completed: ['Completing', 'Completed'],
  blocked: ['Blocking', 'Blocked'],
};

const quoted = (content: string): string => `'${content.replaceAll("'", '’')}'`;

/** Returns the tool's plain label if the call failed or its arguments are incomplete. */
export function todoToolTitle(
  name: TodoToolName,
  status: 'pending' | 'running' | 'done' | 'error',
  args: unknown,
): string {
  const label = TOOL_LABELS[name];
  const say = (running: string, done: string) => (status === 'done' ? done : running);
  if (status === 'error') return label;
  if (name === 'clear_todos') return say('Clearing tasks', 'Cleared tasks');
  if (name === 'confirm_todos') return say('Confirming tasks', 'Confirmed tasks');
  if (!isRecord(args)) return label;

  const { todos, content, status: marked } = args;
  switch (name) {
    case 'create_todos':
      if (!Array.isArray(todos)) return label;
      if (todos.length === 0) return say('Creating tasks', 'Cleared tasks');
      return `${say('Creating', 'Created')} ${counted(todos.length, 'task')}`;
    case 'update_todos':
      return Array.isArray(todos) ? `${say('Updating', 'Updated')} ${counted(todos.length, 'task')}` : label;
    case 'add_todo':
      return typeof content === 'string' ? `${say('Adding', 'Added')} ${quoted(content)} task` : label;
    case 'mark_todo':
      if (!isTodoStatus(marked)) return label;
      if (typeof content !== 'string') return say('Updating task list', 'Updated task list');
      return `${say(...STATUS_VERB[marked])} ${quoted(content)} task`;
  }
}
