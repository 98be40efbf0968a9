// What the composer shows about compaction and background tasks.
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { stubBridge, testSession } from '@/ui/foundation/session/testing/testSession';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { BackgroundTasksIndicator, useRunningBackgroundTasks } from './BackgroundTasks';
import { useCompactionControl } from './compactionControl';

beforeEach(() => {
  vi.useFakeTimers();
  useSessionConfigStore.setState({ compactSupported: true, compactAbortSupported: true });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

function watch<T>(useHook: (sessionId: string) => T) {
  const { id, store, actions, session, emit } = testSession();
  const mode = { store, scope: 'chat' } as const;
  const wrapper = ({ children }: { children: ReactNode }) => (
    <ModeSessionProvider value={mode}>{children}</ModeSessionProvider>
  );
  const { result } = renderHook(() => useHook(id), { wrapper });
  return { id, result, actions, session, emit: (...events: Parameters<typeof emit>) => act(() => emit(...events)) };
}

const usage = { type: 'usageUpdate', used: 1, size: 2 } as const;
const start = { type: 'agentActivity', event: { kind: 'compaction_start', reason: 'manual' } } as const;
const end = (errorMessage?: string) =>
  ({ type: 'agentActivity', event: { kind: 'compaction_end', ...(errorMessage && { errorMessage }) } }) as const;

function answeredLater() {
  let answer = (_reply: unknown) => {};
  const compactSession = () =>
    new Promise((resolve, reject) => (answer = (reply) => (reply instanceof Error ? reject : resolve)(reply)));
  return { calls: stubBridge({ compactSession }), answer: (reply: unknown) => act(async () => answer(reply)) };
}

it('offers the right action at each stage of a compaction, and signals its end for a moment', async () => {
  const { calls, answer } = answeredLater();
  const { id, result, emit } = watch(useCompactionControl);
  expect(result.current.control).toEqual({ kind: 'compact', disabled: true });
  emit(usage);
  expect(result.current.control).toEqual({ kind: 'compact', disabled: false });
  act(() => result.current.onCompact(''));
  expect(result.current).toMatchObject({ control: { kind: 'compacting' }, inFlight: true });
  expect(calls).toEqual([['compactSession', id, undefined]]);
  emit(start);
  expect(result.current.control.kind).toBe('abort');
  act(() => useSessionConfigStore.setState({ compactAbortSupported: false }));
  expect(result.current).toMatchObject({ control: { kind: 'hidden' }, inFlight: true });
  emit(end());
  await answer({ status: 'completed' });
  expect(result.current).toMatchObject({ inFlight: false, settled: true });
  act(() => void vi.advanceTimersByTime(340));
  expect(result.current.settled).toBe(false);
  emit({ type: 'streamStart' });
  expect(result.current.control).toEqual({ kind: 'compact', disabled: true });
});

it.each([
  { events: [], reply: { status: 'failed', errorMessage: 'No room' }, shown: 'No room' },
  { events: [start, end()], reply: { status: 'failed' }, shown: 'Compaction failed' },
  { events: [start, end('Too long')], reply: { status: 'failed' }, shown: 'Too long' },
  { events: [], reply: new Error('Gone'), shown: 'Error: Gone' },
])('shows "$shown" after a failed compaction', async ({ events, reply, shown }) => {
  const { answer } = answeredLater();
  const { result, session, emit } = watch(useCompactionControl);
  emit(usage);
  act(() => result.current.onCompact());
  for (const event of events) emit(event);
  await answer(reply);
  expect(session().error).toEqual({ kind: 'compaction_failed', text: shown });
  expect(result.current).toMatchObject({ inFlight: false, settled: false });
});

it.each([
  { reply: { status: 'failed' }, typed: '', draft: '/compact keep names' },
  { reply: new Error('Gone'), typed: '\n', draft: '/compact keep names' },
  { reply: { status: 'failed' }, typed: 'Next', draft: 'Next' },
  { reply: { status: 'cancelled' }, typed: '', draft: '' },
])('leaves "$draft" in the composer after $reply', async ({ reply, typed, draft }) => {
  const { answer } = answeredLater();
  const { id, result, actions, session, emit } = watch(useCompactionControl);
  emit(usage);
  act(() => result.current.onCompact('keep names'));
  actions.setDraft(id, typed);
  await answer(reply);
  expect(session().draft).toBe(draft);
});

it('keeps the list of background tasks the same object while it is equal', () => {
  stubBridge();
  const { result, emit } = watch(useRunningBackgroundTasks);
  emit(
    { type: 'streamStart' },
    { type: 'toolCall', toolCallId: 'bg', name: 'bash', args: { command: 'npm test' }, handoff: true },
    { type: 'agentDone', aborted: true },
  );
  const tasks = result.current;
  expect(tasks).toMatchObject([{ command: 'npm test' }]);
  emit({ type: 'toolCallUpdate', toolCallId: 'bg', content: 'more' }, { type: 'toolCall', toolCallId: 'other' });
  expect(result.current).toBe(tasks);
  emit({ type: 'toolCallUpdate', toolCallId: 'bg', status: 'completed' });
  expect(result.current).toEqual([]);
});

it('counts background tasks, and updates their times only while they are visible', () => {
  const tasks = [
    { toolCallId: 'a', command: 'old' },
    { toolCallId: 'b', command: 'build', createdAt: Date.now() },
  ];
  const { rerender } = render(<BackgroundTasksIndicator tasks={tasks} />);
  const rows = () => screen.getAllByRole('listitem').map((row) => row.textContent);
  vi.advanceTimersByTime(64_000);
  fireEvent.click(screen.getByText('2 background tasks running'));
  expect(rows()).toEqual(['old—', 'build1m 4s']);
  act(() => void vi.advanceTimersByTime(1000));
  expect(rows()).toEqual(['old—', 'build1m 5s']);
  rerender(<BackgroundTasksIndicator tasks={tasks.slice(1)} />);
  fireEvent.click(screen.getByText('1 background task running'));
  expect(vi.getTimerCount()).toBe(0);
});
