import { expect, it, vi } from 'vitest';
import { AUTO_MODEL_REF } from '@/shared/constants/models';
import type { ToolCallState } from '@/ui/foundation/session/types';
import { splitAtLines } from './cards/LongText';
import { toolSummary } from './cards/toolSummary';
import { toolTitle } from './cards/toolVerbs';
import { durationPhrase } from './controls/durationPhrase';
import { nextCollapseDelay } from './controls/useAutoCollapse';
import { markerLabel, messageTimestamp, resolvePromptSummaryLabel, resolveRoutingDecisionLabel } from './rows/labels';

const call = (name: string, args: Record<string, unknown> = {}, extra: Partial<ToolCallState> = {}): ToolCallState => ({
  id: 'c',
  name,
  args,
  content: '',
  status: 'done',
  ...extra,
});

it.each([
  [call('read', { path: '/home/me/shop/a.ts', offset: 10, limit: 5 }), 'a.ts:10-15', '/home/me/shop/a.ts'],
  [call('ls', { path: '/etc', offset: 3 }), '/etc', '/etc'],
  [call('delete', {}, { locations: [{ path: '/home/me/shop/b.ts' }] }), 'b.ts', '/home/me/shop/b.ts'],
  [call('read'), undefined, undefined],
  [call('web_fetch', { url: 'https://example.com' }), 'https://example.com', undefined],
  [call('grep', { path: 'src', pattern: 'x' }), 'x', undefined],
  [call('other', { command: 'x', path: 'src' }), 'src', undefined],
  [
    call(
      'bash_control',
      {},
      { backgroundWaitCommands: ['a', ' b ', '', 'c', 'd', 'e'].map((command) => ({ command })) },
    ),
    'a · b · c · +2 more',
    undefined,
  ],
  [call('bash_control', {}, { backgroundWaitCommands: [{ command: ' ' }] }), undefined, undefined],
])('summarises %o', (toolCall, text, path) => {
  const summary = toolSummary(toolCall, '/home/me/shop');
  expect([summary.text, summary.fileRef?.path]).toEqual([text, path]);
});

it.each([
  [call('bash', {}, { status: 'pending' }), 'Running command'],
  [call('bash', {}, { status: 'error' }), 'Run command'],
  [call('other', {}, { ownName: 'delete_repository' }), 'delete_repository'],
  [call('create_todos', { todos: [1] }), 'Created 1 task'],
  [call('create_todos', { todos: [] }, { status: 'running' }), 'Creating tasks'],
  [call('create_todos', { todos: 'no list' }), 'Create TODOs'],
  [call('add_todo', { content: "Don't" }, { status: 'running' }), "Adding 'Don’t' task"],
  [call('mark_todo', { status: 'completed', content: 'Test' }), "Completed 'Test' task"],
  [call('mark_todo', { status: 'blocked' }), 'Updated task list'],
  [call('mark_todo', { status: 'constructor' }), 'Mark TODO'],
  [call('mark_todo', { status: 'completed', content: 'Test' }, { status: 'error' }), 'Mark TODO'],
])('returns the title of %o', (toolCall, title) => {
  expect(toolTitle(toolCall)).toBe(title);
});

it.each([
  [999, 'briefly'],
  [1499, 'for 1s'],
  [1500, 'for 2s'],
  [59_500, 'for 1m 0s'],
  [3_600_000, 'for 1h 0m 0s'],
  [-1, undefined],
  [undefined, undefined],
])('formats a duration of %s ms', (ms, phrase) => {
  expect(durationPhrase(ms)).toBe(phrase);
});

it('names models as the session lists them', () => {
  const models = [{ modelId: 'm/a', name: 'Alpha' }];
  const label = (requested?: string, response?: string) => resolvePromptSummaryLabel(models, requested, response);
  expect([
    label(AUTO_MODEL_REF),
    label(AUTO_MODEL_REF, 'm/a'),
    label('m/a', 'm/b'),
    label('', 'm/a'),
    label('m/a', 'm/a'),
    label('', ''),
  ]).toEqual(['Auto', 'Auto (Alpha)', 'Alpha (b)', 'Alpha', 'Alpha', undefined]);
  expect(resolveRoutingDecisionLabel(models, AUTO_MODEL_REF, 'm/a')).toBe('Auto picked Alpha');
  expect(resolveRoutingDecisionLabel(models, 'm/a', 'm/b')).toBe('Alpha was changed to b');
});

it('says why the agent resumed', () => {
  const done = (command: string) => ({ command, status: 'done' }) as const;
  const failed = (command: string) => ({ command, status: 'error' }) as const;
  expect([[], [done('a')], [failed('a'), failed('b')], [done('a'), failed('b')]].map(markerLabel)).toEqual([
    'Resumed after a background task finished',
    'Resumed after background task `a` finished',
    'Resumed after background tasks `a`, `b` failed',
    'Resumed after background tasks: `a` finished, `b` failed',
  ]);
});

it('returns no time for a message without a timestamp', () => {
  expect(messageTimestamp(undefined)).toBeNull();
  expect(messageTimestamp(0, 90_000)?.label).toBe('1m ago');
});

it('collapses cards that finish together one after another', () => {
  vi.useFakeTimers({ now: 1_000_000 });
  const delays = Array.from({ length: 6 }, nextCollapseDelay);
  vi.advanceTimersByTime(251);
  expect([...delays, nextCollapseDelay()]).toEqual([0, 80, 160, 240, 320, 320, 0]);
  vi.useRealTimers();
});

it('splits long text at line breaks, and keeps the pieces when the text grows', () => {
  const text = 'first line\nsecond line\nthird line\nan end without a break';
  const pieces = splitAtLines(text, 20);
  expect(pieces.join('')).toBe(text);
  expect(pieces.slice(0, -1).every((piece) => piece.endsWith('\n'))).toBe(true);
  expect(splitAtLines(`${text}, and more\nand more`, 20).slice(0, pieces.length - 1)).toEqual(pieces.slice(0, -1));
});

it('splits an extremely long line between characters, but never before a blank', () => {
  expect(splitAtLines(`a${'😀'.repeat(5)}`, 2)).toEqual(['a😀', '😀😀', '😀😀', '']);
  expect(splitAtLines(`ls${' '.repeat(9)}; rm a`, 2)).toEqual([`ls${' '.repeat(9)}`, '; rm ', 'a']);
});
