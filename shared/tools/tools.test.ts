// Tests the names of tool calls and the display of their content.
import { expect, it } from 'vitest';
import { todoToolTitle } from './todoTitles';
import { extractToolCallParts } from './toolContent';
import { permissionToolName, toolNameOf } from './toolNames';

it.each([
  [{ name: 'bash', kind: 'read' }, 'bash'],
  [{ name: null, kind: 'other', title: 'Agent' }, 'subagent'],
  [{ kind: '', title: 'read' }, 'read'],
  [{ title: 'Read' }, 'other'],
  [{ name: 'constructor' }, 'other'],
])('maps the call %j to the name %s', (call, name) => expect(toolNameOf(call)).toBe(name));

it.each([
  [{ name: 'delete_repository', kind: 'read' }, 'delete_repository'],
  [{ kind: 'other', title: 'delete_repository' }, 'delete_repository'],
  [{ name: 'bash', kind: 'execute', title: 'rm -r build' }, 'execute'],
  [{ name: 'read', kind: 'other', title: 'List files' }, 'read (MCP)'],
  [{ name: 'Run command', kind: 'execute' }, 'Run command (MCP)'],
  [{ name: 'READ ', kind: 'read' }, 'READ  (MCP)'],
  [{ name: 'subagent', kind: 'other', title: 'Agent' }, 'subagent'],
  [{ name: 'other', title: ' ' }, 'other'],
])('requests permission for the call %j with the name %s', (call, name) => expect(permissionToolName(call)).toBe(name));

it.each([
  ['create_todos', 'done', { todos: [] }, 'Cleared tasks'],
  ['create_todos', 'pending', { todos: [{}] }, 'Creating 1 task'],
  ['update_todos', 'done', { todos: [] }, 'Updated 0 tasks'],
  ['mark_todo', 'done', { status: 'completed', content: "Don't" }, "Completed 'Don’t' task"],
  ['mark_todo', 'running', { status: 'blocked' }, 'Updating task list'],
  ['mark_todo', 'done', { status: 'lost' }, 'Mark TODO'],
  ['clear_todos', 'error', {}, 'Clear TODOs'],
] as const)('titles %s, %s, with %j', (name, status, args, title) =>
  expect(todoToolTitle(name, status, args)).toBe(title),
);

it('reads the text and the diffs of a call, and skips content that cannot be shown', () => {
  const image = { type: 'content', content: { type: 'image' } };
  const text = { type: 'content', content: { type: 'text', text: 'Done' } };
  expect(extractToolCallParts([image])).toEqual({ diffs: [] });
  expect(extractToolCallParts([text, image, { type: 'diff', oldText: null }, { type: 'terminal' }])).toEqual({
    text: 'Done\n[diff] unknown file\n[terminal]',
    diffs: [{ path: 'unknown file', oldText: '', newText: '' }],
  });
});
