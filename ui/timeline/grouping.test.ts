import { describe, expect, it } from 'vitest';
import { RowMap } from '@/ui/foundation/session/rowMap';
import { emptySession } from '@/ui/foundation/session/sessionRecord';
import type { SessionViewState, TimelineItem, ToolCallState } from '@/ui/foundation/session/types';
import {
  currentTurnStartIndex,
  groupIntoBlocks,
  groupIntoRuns,
  GrowingBlocks,
  hasNativeSubagent,
  isWorkRunSealed,
  partsOfBlock,
  resolveActiveFollowup,
} from './grouping';

const KINDS = {
  u: 'user-message',
  a: 'assistant-message',
  t: 'thought',
  c: 'tool',
  s: 'tool',
  f: 'artifact',
  g: 'subagent',
  z: 'compaction',
} as const;

/**
 * Parses rows such as "u1 t1 c1". The letter is the kind: "s" is a tool call that runs a subagent, "p" a pending steer.
 */
const rows = (text: string): TimelineItem[] =>
  text
    .split(' ')
    .filter(Boolean)
    .map((id) => {
      if (id[0] === 'u' || id[0] === 'p') return { kind: 'user-message', id, steerPending: id[0] === 'p' };
      return { kind: KINDS[id[0] as keyof typeof KINDS], id } as TimelineItem;
    });
const ids = (items: readonly TimelineItem[]) => items.map(({ id }) => id).join(' ');

const call = (id: string, extra: Partial<ToolCallState> = {}): [string, ToolCallState] => [
  id,
  {
    id,
    name: 'read',
    args: {},
    content: '',
    status: 'done',
    ...(id[0] === 's' && { subagentSessionId: 'child' }),
    ...extra,
  },
];
const toolCalls = RowMap.of([call('s1')]);

it.each([
  ['', []],
  ['a1 t1', ['- a1 t1']],
  ['a1 u1 t1 u2', ['- a1', 'u1 u1 t1', 'u2 u2']],
  ['u1 a1 p2 a2', ['u1 u1 a1', 'p2 p2 a2']],
])('groups "%s" into a block for each prompt', (timeline, blocks) => {
  expect(groupIntoBlocks(rows(timeline)).map(({ userItem, items }) => `${userItem?.id ?? '-'} ${ids(items)}`)).toEqual(
    blocks,
  );
});

it.each([
  ['t1 c1 c2', ['run t1 c1 c2']],
  ['t1', ['item t1']],
  ['t1 a1 c1', ['item t1', 'item a1', 'item c1']],
  ['c1 s1 c2', ['item c1', 'item s1', 'item c2']],
  ['t1 f1 t2 c1', ['item t1', 'item f1', 'run t2 c1']],
])('groups the work in "%s" into runs', (timeline, segments) => {
  const runs = groupIntoRuns(rows(timeline), (item) => hasNativeSubagent(toolCalls, item));
  expect(runs.map((run) => (run.type === 'run' ? `run ${ids(run.items)}` : `item ${run.item.id}`))).toEqual(segments);
});

it('splits a block into parts: joins artifacts, and splits a run where the agent resumed', () => {
  const [block] = groupIntoBlocks(rows('u1 t1 c1 c2 f1 f2 t2 f3'));
  const parts = partsOfBlock(block!, toolCalls, 3).map((part) => {
    if (part.type === 'wake') return 'wake';
    return part.type === 'row'
      ? part.item.id
      : `${part.type} ${ids(part.items)}${part.type === 'run' ? ` until ${part.end}` : ''}`;
  });
  expect(parts).toEqual([
    'u1',
    'run t1 c1 until 3',
    'wake',
    'run c2 until 4',
    'artifacts f1 f2',
    'run t2 until 7',
    'artifacts f3',
  ]);
});

it('reuses the object of every unchanged block', () => {
  const growing = new GrowingBlocks();
  const timeline = rows('u1 a1 u2 a2 u3');
  const before = growing.of(timeline);
  const after = growing.of([...timeline, ...rows('t3')]);
  expect(after.map((block, index) => block === before[index])).toEqual([true, true, false]);
});

it.each([
  ['the turn is over', undefined, false, true],
  ['nothing follows yet', undefined, true, false],
  ['the agent replies', 'a1', true, true],
  ['the user has sent a prompt', 'u1', true, true],
  ['a steer is pending', 'p1', true, false],
  ['a subagent starts', 's1', true, true],
  ['the context is compacted', 'z1', true, true],
  ['a file was created', 'f1', true, false],
])('knows whether a run has ended when %s', (_case, next, turnLive, sealed) => {
  expect(isWorkRunSealed(next ? rows(next)[0] : undefined, turnLive, toolCalls)).toBe(sealed);
});

describe('the running turn', () => {
  const session = (timeline: string, extra: Partial<SessionViewState> = {}): SessionViewState => ({
    ...emptySession('s'),
    streamPhase: 'streaming',
    timeline: rows(timeline),
    ...extra,
  });

  it('begins at the last prompt before the streaming reply', () => {
    expect(currentTurnStartIndex(session('u1 a1 u2 a2 p3', { streamingMessageId: 'a2' }))).toBe(2);
    expect(currentTurnStartIndex(session('u1 a1 u2', { streamingMessageId: 'not there yet' }))).toBe(2);
    expect(currentTurnStartIndex(session('a1'))).toBe(-1);
  });

  it.each<[string, string, Partial<SessionViewState>, boolean]>([
    ['a subagent is working', 'u1 t1 c1 s1', { toolCalls: RowMap.of([call('s1', { status: 'running' })]) }, true],
    ['the subagent is done', 'u1 t1 c1 s1', { toolCalls }, false],
    [
      'the agent replied in between',
      'u1 t1 c1 a1 c2',
      { toolCalls: RowMap.of([call('c2', { status: 'running' })]) },
      false,
    ],
    [
      'the running call is in the background',
      'u1 t1 c1 z1 c2',
      { toolCalls: RowMap.of([call('c2', { status: 'running', backgrounded: true })]) },
      false,
    ],
    [
      'the run belongs to an earlier turn',
      'u1 t1 c1 u2 c2',
      { toolCalls: RowMap.of([call('c2', { status: 'running' })]) },
      false,
    ],
    [
      'the agent resumed after the run',
      'u1 t1 c1 c2',
      { backgroundWakeStartIndex: 3, toolCalls: RowMap.of([call('c2', { status: 'running' })]) },
      false,
    ],
    [
      'the turn is over',
      'u1 t1 c1 s1',
      { streamPhase: 'idle', toolCalls: RowMap.of([call('s1', { status: 'running' })]) },
      false,
    ],
  ])('knows whether work continues after a run when %s', (_case, timeline, extra, continues) => {
    expect(resolveActiveFollowup(session(timeline, extra), rows('c1')[0]!)).toBe(continues);
  });
});
