// Reads the todo list from the results of todo tools, both in the agent's logs and in live results.
import type { TodoItem, TodoSnapshot } from '@/shared/types/transcript';
import { isRecord } from '@/shared/utils/unknownValues';
import { isTodoStatus } from './toolNames';

/** The scope of the session-wide list. */
export const GLOBAL_TODO_SCOPE_KIND = 'global';

export function normalizeTodoItem(value: unknown): TodoItem | undefined {
  if (!isRecord(value)) return undefined;
  const { id, content, status, activeForm, note } = value;
  if (typeof content !== 'string' || !isTodoStatus(status)) return undefined;
  if (id !== undefined && !Number.isFinite(id)) return undefined;
  if (activeForm !== undefined && typeof activeForm !== 'string') return undefined;
  if (note !== undefined && typeof note !== 'string') return undefined;
  return {
    ...(id !== undefined && { id: id as number }),
    content,
    status,
    ...(activeForm !== undefined && { activeForm }),
    ...(note !== undefined && { note }),
  };
}

/**
 * Reads the `details` of a todo tool's result. One invalid item rejects the whole list, because an incomplete list
 * would be misleading.
 */
export function readTodoSnapshot(details: unknown): TodoSnapshot | undefined {
  if (!isRecord(details) || typeof details.schemaVersion !== 'number') return undefined;
  const { scope, todos } = details;
  if (!isRecord(scope) || typeof scope.kind !== 'string' || !Array.isArray(todos)) return undefined;
  const items = todos.map(normalizeTodoItem);
  return items.every((item) => item !== undefined) ? { scopeKind: scope.kind, todos: items } : undefined;
}

/** Reads the list from a live tool call's raw output. */
export const readTodoSnapshotFromResult = (rawOutput: unknown): TodoSnapshot | undefined =>
  isRecord(rawOutput) ? readTodoSnapshot(rawOutput.details) : undefined;
