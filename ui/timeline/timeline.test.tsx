import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MainEventOf } from '@/bridge/events';
import type { SessionMeta } from '@/shared/types/session';
import type { TranscriptItem } from '@/shared/types/transcript';
import { sanitizeCopiedFragment } from '@/ui/foundation/copySelection';
import { StatusRegion } from '@/ui/foundation/kit/StatusRegion';
import { ModeSessionProvider, TimelineSessionProvider } from '@/ui/foundation/session/modeSession';
import { loaded, stubBridge, testSession } from '@/ui/foundation/session/testing/testSession';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { AgentTimelineView } from './AgentTimelineView';
import { PermissionPrompt } from './PermissionPrompt';
import { describeTurnError } from './TurnErrorPopup';

const renderedTexts = vi.hoisted(() => [] as string[]);
const MAX_MARKDOWN_CHARS = vi.hoisted(() => 64_000);
vi.mock('@/ui/components/markdown/Markdown', () => ({
  MAX_MARKDOWN_CHARS,
  Markdown: ({ children }: { children: string }) => {
    renderedTexts.push(children);
    return <div>{children.slice(0, MAX_MARKDOWN_CHARS)}</div>;
  },
}));
// The composer has its own tests.
vi.mock('./composer/AgentTimelineComposer', () => ({ AgentTimelineComposer: () => null }));

type Report = (entries: { isIntersecting: boolean; target: Element }[]) => void;
const watched = new Map<Element, Report>();
vi.stubGlobal(
  'IntersectionObserver',
  class {
    constructor(private readonly report: Report) {}
    observe = (element: Element) => watched.set(element, this.report);
    unobserve = (element: Element) => watched.delete(element);
    disconnect = () => undefined;
  },
);

let test: ReturnType<typeof testSession>;
const emit: typeof test.emit = (...events) => act(() => test.emit(...events));
const wrapper = ({ children }: { children: React.ReactNode }) => (
  <ModeSessionProvider value={{ store: test.store, scope: 'chat' }}>{children}</ModeSessionProvider>
);
/** Advances the clock in steps, so that a render can start the next timer. */
function wait(ms: number): void {
  for (let left = ms; left > 0; left -= 100) act(() => void vi.advanceTimersByTime(Math.min(100, left)));
}
const show = () => render(<AgentTimelineView />, { wrapper });

const lastAnnounced = () => screen.getByRole('status').lastElementChild?.getAttribute('data-text');

const user = (id: string, content = id): TranscriptItem => ({ type: 'user', messageId: id, content });
const reply = (id: string, content = id): TranscriptItem => ({ type: 'assistant', messageId: id, content });
const tool = (id: string, extra: Partial<TranscriptItem> = {}): TranscriptItem =>
  ({
    type: 'tool',
    id,
    name: 'read',
    args: { path: `${id}.ts` },
    result: 'text',
    success: true,
    ...extra,
  }) as TranscriptItem;

beforeEach(() => {
  vi.useFakeTimers();
  test = testSession();
  test.actions.setActiveSession(test.id);
  renderedTexts.length = 0;
});

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('keeps the other rows if one throws an error', () => {
  vi.spyOn(console, 'error')
    .mockImplementationOnce(() => {})
    .mockImplementationOnce(() => {});
  show();
  emit(loaded([user('Before'), tool('bad', { args: null as never }), reply('After')]));
  for (const text of ['Before', 'This part could not be shown.', 'After']) screen.getByText(text);
});

it('says whether a conversation is still loading or is empty', () => {
  render(<StatusRegion />);
  show();
  // The notice becomes visible only now.
  fireEvent.animationStart(screen.getByText('Loading messages…'));
  expect(lastAnnounced()).toBe('Loading messages…');
  emit(loaded([]));
  expect(screen.getByText('No messages yet.')).toBeDefined();
  emit({ type: 'streamStart' });
  expect(screen.queryByText('No messages yet.')).toBeNull();
});

it('keeps the age of a reply up to date', () => {
  emit(loaded([user('u1'), { ...reply('a1'), timestamp: Date.now() } as TranscriptItem]));
  show();
  screen.getByText('just now');
  wait(2 * 60_000);
  screen.getByText('2m ago');
});

it('keeps a running command open, even if earlier calls to subagents are not shown', () => {
  const subagent = tool('sub', { name: 'subagent', subagentSessionId: 'child' } as Partial<TranscriptItem>);
  const results = ['r1', 'r2', 'r3'].map((id) => tool(id, { name: 'get_subagent_result' } as Partial<TranscriptItem>));
  emit(loaded([user('u1'), subagent, ...results, reply('a1')]));
  show();
  act(() => void test.actions.addUserMessage(test.id, 'u2'));
  emit({ type: 'streamStart' }, { type: 'thinkToken', messageId: 't1', token: 'Hm' });
  emit({ type: 'toolCall', toolCallId: 'c1', name: 'bash', args: { command: 'npm test' } });
  wait(3000);
  expect(screen.queryByText(/^Worked/)).toBeNull();
  screen.getByText('Running command');
});

it('fades the lower edge of a short prompt if it is cut off in a narrow and low window', () => {
  const prompt = 'Look at this. '.repeat(5);
  emit(loaded([user('u1', prompt)]));
  show();
  const box = screen.getByText(prompt.trim()).closest<HTMLElement>('[data-scroll-bottom]')!;
  Object.defineProperties(box, { scrollHeight: { value: 88 }, clientHeight: { value: 64 } });
  fireEvent.scroll(box);
  expect(box.dataset.scrollBottom).toBe('true');
});

it('re-renders one message for a streamed word, and none for a key press in the composer', () => {
  emit(loaded([user('u1'), tool('c1'), reply('a1'), user('u2'), reply('a2')]));
  show();
  act(() => void test.actions.addUserMessage(test.id, 'u3'));
  emit({ type: 'streamStart' }, { type: 'streamToken', messageId: 'a3', token: 'Hello' });
  renderedTexts.length = 0;
  emit({ type: 'streamToken', messageId: 'a3', token: ' there' });
  act(() => test.actions.setDraft(test.id, 'typing'));
  expect(renderedTexts).toEqual(['Hello there']);
  // The end of a turn only affects the rows of that turn.
  emit({ type: 'agentDone', aborted: false, stopReason: 'end_turn' });
  expect(renderedTexts.filter((text) => /u1|a1|u2|a2/.test(text))).toEqual([]);
});

it('contains every message of a long conversation, but renders in full only what the user comes near or copies', () => {
  emit(loaded(Array.from({ length: 200 }, (_, n) => [user(`u${n}`), reply(`a${n}`, `Answer ${n}.`)]).flat()));
  const { container } = show();
  const rows = [...container.querySelectorAll('[data-message-row]')];
  expect(rows).toHaveLength(400);
  expect(rows[1]!.textContent).toBe('Answer 0.');
  expect(container.querySelectorAll('[data-prompt-anchor]')).toHaveLength(200);
  expect(renderedTexts).toContain('Answer 199.');
  expect(renderedTexts.length).toBeLessThan(60);

  const page = rows[1]!.closest('[class*="content-visibility"]')!;
  act(() => watched.get(page)!([{ isIntersecting: true, target: page }]));
  expect(renderedTexts).toContain('Answer 0.');
  expect(renderedTexts).not.toContain('Answer 100.');

  fireEvent.keyDown(screen.getByRole('region', { name: 'Conversation' }), { key: 'a', ctrlKey: true });
  const setData = vi.fn();
  fireEvent.copy(document.body, { clipboardData: { setData } });
  expect(renderedTexts).toContain('Answer 100.');
  expect(setData).toHaveBeenCalledWith('text/plain', expect.stringMatching(/^u0Answer 0\..*Answer 199\.$/));
});

it.each([
  { what: 'split between turns', end: ['u8', 'a8', 'u9', 'a9'] },
  { what: 'split within a turn', end: ['a7', 'b7', 'c7', 'd7'] },
])('keeps the rows when the beginning of a conversation is loaded later, $what', async ({ end }) => {
  const item = (id: string) => (id.startsWith('u') ? user(id) : reply(id));
  const messages = Array.from({ length: 8 }, (_, n) => [user(`u${n}`), ...(n < 7 ? [reply(`a${n}`)] : [])]).flat();
  stubBridge({ readEarlierMessages: async () => ({ messages, hasMore: false }) });
  show();
  const rows = () => [...document.querySelectorAll('[data-message-row]')];
  emit({ ...loaded(end.map(item)), earlierId: 'rest' });
  const shown = rows();
  expect(shown).toHaveLength(4);
  await act(() => vi.advanceTimersByTimeAsync(100));
  expect(rows()).toHaveLength(messages.length + 4);
  expect(
    rows()
      .slice(-4)
      .map((row, index) => row === shown[index]),
  ).toEqual([true, true, true, true]);
});

it('collapses a run of work once the agent replies, but not one that the user has opened', () => {
  emit(loaded([user('u1')]), { type: 'streamStart' });
  show();
  const work = (id: string) =>
    [
      { type: 'toolCall', toolCallId: id, name: 'read' },
      { type: 'toolCallResult', toolCallId: id, success: true },
    ] as const;
  emit(...work('c1'), ...work('c2'));
  expect(screen.getAllByText('Read')).toHaveLength(2);
  expect(screen.queryByText(/^Worked/)).toBeNull();

  emit({ type: 'streamToken', messageId: 'a1', token: 'Done.' });
  expect(screen.getByRole('button', { name: 'Worked briefly', expanded: true })).toBeDefined();
  wait(399);
  expect(screen.getAllByText('Read')).toHaveLength(2);
  wait(700);
  expect(screen.queryByText('Read')).toBeNull();

  fireEvent.click(screen.getByRole('button', { name: 'Worked briefly' }));
  emit(...work('c3'), { type: 'streamToken', messageId: 'a2', token: 'More.' }, { type: 'agentDone', aborted: false });
  wait(2000);
  expect(screen.getAllByText('Read')).toHaveLength(3);
});

it('says how long a run took, even if a call has outlasted later ones', () => {
  emit(loaded([user('u1')]), { type: 'streamStart' });
  show();
  for (const [toolCallId, durationMs] of [
    ['c1', 0],
    ['c2', 300_000],
    ['c3', 0],
  ] as const)
    emit(
      { type: 'toolCall', toolCallId, name: 'read' },
      { type: 'toolCallResult', toolCallId, success: true, durationMs },
    );
  emit({ type: 'streamToken', messageId: 'a1', token: 'Done.' });
  expect(screen.getByRole('button', { name: 'Worked for 5m 0s' })).toBeDefined();
});

it('keeps the runs of earlier turns collapsed while a new turn runs', () => {
  const artifact = {
    type: 'artifact',
    role: 'artifact',
    content: null,
    artifact: { uri: 'file:///a.pdf', name: 'a.pdf' },
  } as const;
  emit(loaded([user('u1'), tool('c1'), tool('c2'), artifact]));
  show();
  act(() => void test.actions.addUserMessage(test.id, 'go on'));
  emit({ type: 'streamStart' });
  expect(screen.getByRole('button', { name: /^Worked/, expanded: false })).toBeDefined();
});

it('expands a command while it runs, with its output, and shows the error of a failed call in its details', () => {
  emit(loaded([user('u1')]), { type: 'streamStart' });
  show();
  emit(
    { type: 'toolCall', toolCallId: 'c1', name: 'bash', args: { command: 'npm test\nnpm run lint' } },
    {
      type: 'toolCallUpdate',
      toolCallId: 'c1',
      content: 'Testing\r\n1 of 2\r2 of 2\r\x1b[32m1 \x1b]8;;a:b\x07passed\x1b]8;;\x1b\\\x1b(B\x1b[K\x1b[?25h\x1b7',
    },
  );
  expect(screen.getByText('npm test')).toBeDefined();
  expect(screen.getByText('Testing 1 passed')).toBeDefined();
  emit({ type: 'toolCallResult', toolCallId: 'c1', success: true, content: '2 passed' });
  wait(1100);
  expect(screen.queryByText('2 passed')).toBeNull();

  emit({ type: 'toolCall', toolCallId: 'c2', name: 'read', args: { path: 'gone.ts' } });
  emit({ type: 'toolCallResult', toolCallId: 'c2', success: false, content: 'No such file' });
  fireEvent.click(screen.getByRole('button', { name: /^Read\s*Error$/ }));
  expect(screen.getByText('No such file').className).toContain('text-destructive');
});

const asks = (
  toolCallId: string,
  extra: Partial<MainEventOf<'requestApproval'>> = {},
): MainEventOf<'requestApproval'> => ({
  type: 'requestApproval',
  sessionId: test.id,
  toolCallId,
  approvalId: `approval of ${toolCallId}`,
  name: 'execute',
  args: { command: toolCallId },
  options: [
    { optionId: 'yes', kind: 'allow_once', label: 'Allow once' },
    { optionId: 'no', kind: 'reject_once', label: 'Reject' },
  ],
  ...extra,
});

it('asks for one permission at a time; a double click answers only the first', () => {
  const calls = stubBridge();
  emit(loaded([user('u1')]), { type: 'streamStart' });
  show();
  emit(asks('first'), asks('second'));
  expect(screen.getByText(/"command": "first"/)).toBeDefined();
  fireEvent.click(screen.getByRole('button', { name: 'Allow once' }), { detail: 1 });
  fireEvent.click(screen.getByRole('button', { name: 'Allow once' }), { detail: 2 });
  expect(screen.getByText(/"command": "second"/)).toBeDefined();
  fireEvent.click(screen.getByRole('button', { name: 'Reject' }));
  expect(screen.queryByText('requests permission')).toBeNull();
  expect(calls).toEqual([
    ['approveToolCall', 'first', 'allow_once', 'approval of first', 'yes'],
    ['approveToolCall', 'second', 'reject_once', 'approval of second', 'no'],
  ]);
});

it('tells screen readers what each request is about, and what every answer refers to', () => {
  stubBridge();
  render(<StatusRegion />);
  emit(loaded([user('u1')]), { type: 'streamStart' });
  show();
  const diffs = [{ path: 'src/fees.ts', oldText: '', newText: 'const fee = 2;' }];
  emit(asks('npm test'), asks('c2', { name: 'edit', args: {}, diffs }));
  expect(lastAnnounced()).toBe('Run command requests permission: npm test');
  const allow = screen.getByRole('button', { name: 'Allow once' });
  expect(allow.getAttribute('aria-description')).toBe('Run command: npm test');
  fireEvent.click(allow);
  expect(lastAnnounced()).toBe('Edit requests permission: src/fees.ts');
});

it('makes direction marks that could disguise a command visible, in the request and in the row above it', () => {
  emit(loaded([user('u1')]), { type: 'streamStart' });
  const { container } = show();
  const args = { command: 'touch a; \u202e# di \u2066' };
  emit(
    { type: 'toolCall', toolCallId: 'c1', name: 'bash', args },
    asks('c1', {
      name: 'list\u202e',
      args,
      options: [{ optionId: 'yes', kind: 'allow_once', label: 'Allow \u200fonce' }],
    }),
  );
  expect(screen.getByText(/"command": "touch a; \\u202e# di \\u2066"/)).toBeDefined();
  expect(screen.getAllByText('touch a; \\u202e# di \\u2066')).toHaveLength(2);
  expect(container.innerHTML).not.toMatch(/\p{Bidi_Control}/u);
});

it('shows a request to its end, however long the command is', () => {
  emit(loaded([user('u1')]), asks(`${'a'.repeat(MAX_MARKDOWN_CHARS)}; rm -rf ~`));
  const { container } = show();
  expect(container.textContent).toContain('; rm -rf ~"');
});

it('shows what an edit would change, without its empty arguments', () => {
  const diffs = [{ path: 'src/fees.ts', oldText: 'const fee = 1;', newText: 'const fee = 2;' }];
  emit(loaded([user('u1')]), asks('c1', { name: 'edit', args: {}, diffs }));
  show();
  expect(screen.getByRole('group', { name: 'Changes in src/fees.ts' }).textContent).toContain('const fee = 2;');
  expect(screen.queryByText(/{}/)).toBeNull();
});

it('asks again if sending the answer fails', async () => {
  let isBroken = true;
  const calls = stubBridge({
    approveToolCall: () => {
      if (isBroken) throw new Error('The bridge is down');
    },
  });
  emit(loaded([user('u1')]), asks('c1'));
  show();
  fireEvent.click(screen.getByRole('button', { name: 'Allow once' }));
  expect(screen.queryByText('requests permission')).toBeNull();
  await act(async () => {});
  isBroken = false;
  fireEvent.click(screen.getByRole('button', { name: 'Allow once' }));
  await act(async () => {});
  expect(screen.queryByText('requests permission')).toBeNull();
  expect(calls).toHaveLength(2);
});

it("answers a subagent's request, and leaves the session's own request open", () => {
  const calls = stubBridge();
  const request = asks('c1', { subagentSessionId: 'child', approvalId: undefined, name: 'unheard_of' });
  useSubagentStore.getState().requestApproval(request);
  emit(asks('own'));
  render(<PermissionPrompt sessionId={test.id} approval={request} />, { wrapper });
  expect(screen.getByText('Child: child')).toBeDefined();
  expect(screen.getByRole('button', { name: 'Collapse permission request for unheard_of' })).toBeDefined();
  fireEvent.click(screen.getByRole('button', { name: 'Allow once' }));
  expect(calls).toEqual([['approveToolCall', 'c1', 'allow_once', undefined, 'yes']]);
  expect(useSubagentStore.getState().pendingApprovals).toEqual([]);
  expect(test.session().pendingApproval?.toolCallId).toBe('own');
});

it("names the session of a subagent's request if another one is on screen", () => {
  useSessionDataStore.setState({ sessions: [{ id: 'other', title: 'Sort the letters' } as SessionMeta] });
  const request = asks('c1', { sessionId: 'other', subagentSessionId: 'child' });
  const { container } = render(<PermissionPrompt sessionId="other" approval={request} />, { wrapper });
  expect(container.textContent).toContain('Child: child · Sort the letters');
});

it('says what the agent is doing, and for how long', () => {
  emit(loaded([]));
  show();
  act(() => void test.actions.addUserMessage(test.id, 'go'));
  expect(screen.getByText('0s')).toBeDefined();
  emit(
    { type: 'streamStart' },
    { type: 'toolCall', toolCallId: 'c1', name: 'write', status: 'pending', generatedChars: 1234 },
  );
  wait(61_000);
  expect(screen.getByText('Writing (1.2k characters)')).toBeDefined();
  expect(screen.getByText('1m 1s')).toBeDefined();

  emit({ type: 'toolCallResult', toolCallId: 'c1', success: true });
  wait(499);
  expect(screen.getByText('Writing (1.2k characters)')).toBeDefined();
  wait(1);
  expect(screen.queryByText(/^Writing/)).toBeNull();

  emit({
    type: 'agentActivity',
    event: { kind: 'auto_retry_start', attempt: 2, maxAttempts: 5, errorMessage: 'No answer' },
  });
  expect(screen.getByText('Retrying (attempt 2/5)…')).toBeDefined();
  expect(screen.getByText('No answer')).toBeDefined();
  emit(
    { type: 'agentActivity', event: { kind: 'auto_retry_end' } },
    { type: 'agentActivity', event: { kind: 'compaction_start' } },
  );
  wait(200);
  expect(screen.queryByText('No answer')).toBeNull();
  expect(screen.getByText('Compacting…')).toBeDefined();
});

it('lists the tasks until all are done, but never shows a list that was complete from the start', () => {
  const tasks = (...statuses: ('pending' | 'in_progress' | 'completed')[]) =>
    ({
      type: 'todosUpdate',
      todos: statuses.map((status, id) => ({ id, content: `Task ${id}`, activeForm: `Doing ${id}`, status })),
    }) as const;
  emit(loaded([user('u1')]), tasks('completed'));
  show();
  expect(screen.queryByText('Tasks')).toBeNull();

  emit(tasks('completed', 'in_progress', 'pending'));
  expect(screen.getByText('Doing 1')).toBeDefined();
  expect(screen.getByText('1 of 3 done')).toBeDefined();
  fireEvent.click(screen.getByRole('button', { name: 'Expand todos' }));
  expect(screen.getByText('Task 2')).toBeDefined();

  emit(tasks('completed', 'completed', 'completed'));
  wait(2000);
  expect(screen.getByText('Tasks')).toBeDefined();
  wait(400);
  expect(screen.queryByText('Tasks')).toBeNull();
  emit(tasks('completed', 'pending'));
  expect(screen.getByText('Tasks')).toBeDefined();
});

it('shows why a turn failed until the user dismisses it', () => {
  emit(loaded([user('u1')]), { type: 'error', text: 'No answer', kind: 'transport_failure' });
  show();
  expect(screen.getByRole('alert').textContent).toBe('Connection errorNo answer');
  fireEvent.click(screen.getByRole('button', { name: 'Dismiss' }));
  expect(screen.queryByRole('alert')).toBeNull();
});

it.each([
  [{ text: 'Full', kind: 'rate_limit', retryAtMs: Infinity }, 'Rate limited', /^Retry available at .* \(Full\)$/],
  [{ text: 'Full', kind: 'rate_limit', retryAtMs: 1 }, 'Rate limited', /^Full$/],
  [
    { text: 'No answer', kind: 'stream_interrupted', displacedDetail: 'Too long' },
    'Connection error',
    /^Too long \(No answer\)$/,
  ],
  [
    { text: 'Odd' },
    'Request failed',
    /^Odd\. Try sending again\. If this conversation keeps failing, start a new session\.$/,
  ],
  [{ text: 'Add an origin, then retry.' }, 'Request failed', /^Add an origin, then retry\. Try sending again\./],
] as const)('describes the failure %o', (error, title, detail) => {
  const described = describeTurnError({
    ...error,
    ...('retryAtMs' in error && { retryAtMs: Math.min(error.retryAtMs, Date.now() + 60_000) }),
  });
  expect(described.title).toBe(title);
  expect(described.detail).toMatch(detail);
});

it('names the day on which a limit ends, unless it is today', () => {
  const inThreeDays = new Date(Date.now() + 3 * 86_400_000);
  const { detail } = describeTurnError({ text: 'Full', kind: 'rate_limit', retryAtMs: inThreeDays.getTime() });
  expect(detail).toContain(inThreeDays.toLocaleDateString());
});

it("shows a session that is in no store, such as a subagent's, without changing the active one", () => {
  emit(loaded([user('u1', 'of the parent')]));
  const child = testSession();
  child.emit(loaded([user('c1', 'of the child')]));
  render(
    <TimelineSessionProvider session={child.session()}>
      <AgentTimelineView />
    </TimelineSessionProvider>,
    { wrapper },
  );
  expect(screen.getByText('of the child')).toBeDefined();
  expect(screen.queryByText('of the parent')).toBeNull();
});

it('copies part of a command as code, and leaves the clipboard unchanged if nothing is selected', () => {
  emit(loaded([user('u1')]), { type: 'streamStart' });
  emit({ type: 'toolCall', toolCallId: 'c1', name: 'bash', args: { command: 'one\n  two' } });
  const text = show().container.querySelector('pre')!.firstChild!;
  const setData = vi.fn();
  const copy = (from: number, to: number) => {
    document.getSelection()!.setBaseAndExtent(text, from, text, to);
    fireEvent.copy(document.body, { clipboardData: { setData } });
  };
  copy(2, 2);
  expect(setData).not.toHaveBeenCalled();
  copy(1, 9);
  expect(setData).toHaveBeenCalledWith('text/html', '<pre>ne\n  two</pre>');
});

it('copies part of a table or list as one, with its columns and numbers, but words in a single item as words', () => {
  emit(loaded([user('u1')]));
  const message = show().container.querySelector('[data-message-row]')!;
  message.innerHTML =
    '<div><table><thead><tr><th>a</th><th>b</th></tr></thead><tbody><tr><td>c</td><td>d</td></tr></tbody></table></div>' +
    '<ol start="3"><li>e</li><li>f<ul><li>g</li><li>h</li></ul></li><li>i</li></ol><p>j</p><pre>k</pre>' +
    '<ol start="12"><li>l</li><li value="3">m</li><li>n</li><li value="1">o</li></ol>';
  const texts = document.createTreeWalker(message, NodeFilter.SHOW_TEXT);
  const copy = (from: string, to: string, end = 1, start = 0) => {
    const textOf = (letter: string) => {
      texts.currentNode = message;
      while (texts.nextNode()) if (texts.currentNode.textContent === letter) return texts.currentNode;
      throw new Error(`No ${letter}`);
    };
    const setData = vi.fn();
    document.getSelection()!.setBaseAndExtent(textOf(from), start, textOf(to), end);
    fireEvent.copy(document.body, { clipboardData: { setData } });
    return setData.mock.calls.find(([type]) => type === 'text/html')?.[1];
  };
  expect(copy('c', 'd')).toBe('<table><tbody><tr><td>c</td><td>d</td></tr></tbody></table>');
  expect(copy('b', 'c')).toBe(
    '<table><thead><tr><th></th><th>b</th></tr></thead><tbody><tr><td>c</td></tr></tbody></table>',
  );
  expect(copy('f', 'g')).toBe('<ol start="4"><li>f<ul><li>g</li></ul></li></ol>');
  expect(copy('h', 'i')).toBe('<ol start="4"><li><ul><li>h</li></ul></li><li value="5">i</li></ol>');
  expect(copy('n', 'o')).toBe('<ol start="4"><li>n</li><li value="1">o</li></ol>');
  expect(copy('c', 'c')).toBe('c');
  // The selection may touch the next block after a triple click, and both neighbours if the mouse isn't moved precisely.
  expect(copy('c', 'd', 0)).toBe('c');
  expect(copy('c', 'd', 1, 1)).toBe('d');
  expect(copy('a', 'c', 0)).toBe('<table><thead><tr><th>a</th><th>b</th></tr></thead></table>');
  expect(copy('h', 'i', 0)).toBe('h');
  expect(copy('j', 'k', 0)).toBe('<p>j</p>');
});

it('copies the line breaks of typed text, which only a style shows', () => {
  emit(loaded([user('u1')]));
  const message = show().container.querySelector('[data-message-row]')!;
  message.innerHTML = '<p>a\nb</p>\n<p style="white-space: pre-wrap">Dear <b>x</b>,\ny\nz</p>';
  const copy = () => {
    const setData = vi.fn();
    fireEvent.copy(document.body, { clipboardData: { setData } });
    const html = setData.mock.calls.find(([type]) => type === 'text/html')?.[1] as string;
    return html.replaceAll(/<br [^>]*>/g, '|');
  };
  document.getSelection()!.selectAllChildren(message);
  expect(copy()).toBe('<p>a\nb</p>\n<p>Dear <b>x</b>,|y|z</p>');
  document.getSelection()!.selectAllChildren(message.lastElementChild!);
  expect(copy()).toBe('Dear <b>x</b>,|y|z');
});

it("copies a conversation's structure without its styles", () => {
  const template = document.createElement('template');
  template.innerHTML =
    '<style>p{}</style><button>Copy</button><h2 class="sr-only">Footnotes</h2><p class="x" style="color:red" data-testid="t">A <a class="y" href="https://example.com">link</a></p><div class="z"></div>';
  expect(sanitizeCopiedFragment(template.content)).toBe('<p>A <a href="https://example.com">link</a></p>');
  template.innerHTML =
    '<p style="text-align: right"><del>€8</del> €9 <a role="link" title="/home/ann/fees.md"><b>fee</b></a><a href="file:///home/ann/a.md">a</a><sup><a href="#fn-1">1</a></sup></p><input type="checkbox" checked><input type="checkbox">';
  expect(sanitizeCopiedFragment(template.content)).toBe('<p align="right"><s>€8</s> €9 <b>fee</b>a<sup>1</sup></p>☑☐');
});
