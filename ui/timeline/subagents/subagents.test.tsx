import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { SessionMeta } from '@/shared/types/session';
import type { SubagentRecord, TranscriptItem } from '@/shared/types/transcript';
import { useAgentTabStore } from '@/ui/foundation/panel/agentTabStore';
import { ModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { loaded, stubBridge, testSession } from '@/ui/foundation/session/testing/testSession';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { MessageList } from '../MessageList';
import { AgentPane } from './AgentPane';
import { AgentTabs } from './AgentTabs';

vi.mock('@/ui/components/markdown/Markdown', () => ({
  Markdown: ({ children }: { children: string }) => <div>{children}</div>,
}));
vi.mock('../composer/ReadOnlyAgentTimelineComposer', () => ({ ReadOnlyAgentTimelineComposer: () => null }));

let test: ReturnType<typeof testSession>;
let transcripts: Record<string, TranscriptItem[] | null>;
const tabsOf = () => useAgentTabStore.getState().getTabs(test.id);

beforeEach(() => {
  vi.useFakeTimers();
  test = testSession();
  test.actions.setActiveSession(test.id);
  transcripts = {};
  stubBridge({
    readSubagentTranscript: (path: string) => transcripts[path] ?? null,
    subagentTranscriptVersion: (path: string) => (transcripts[path] ? JSON.stringify(transcripts[path]) : null),
  });
  useSubagentStore.setState({ parents: {} });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

function Session() {
  const tabs = useAgentTabStore((state) => state.getTabs(test.id));
  return (
    <ModeSessionProvider value={{ store: test.store, scope: 'chat' }}>
      <AgentTabs tabKey={test.id} tabs={tabs} />
      <AgentPane sessionId={test.id}>
        <MessageList />
      </AgentPane>
    </ModeSessionProvider>
  );
}
const rows = () => screen.getAllByRole('button', { name: /^Subagent/ }).map(({ textContent }) => textContent);
const click = (name: string | RegExp) => fireEvent.click(screen.getByRole('button', { name }));
const poll = () => act(() => vi.advanceTimersByTimeAsync(2000));
const selected = () => screen.getByRole('tab', { selected: true }).textContent;

const record = (id: string, fields: Partial<SubagentRecord> = {}): TranscriptItem => ({
  type: 'subagent',
  role: 'subagent',
  content: null,
  subagent: { id, type: 'Agent', description: '', status: 'completed', ...fields },
});
const reply = (content: string): TranscriptItem => ({ type: 'assistant', messageId: content, content });

it("shows a subagent's own status while it is connected, and that of its tool call afterwards", () => {
  render(<Session />);
  const call = { toolCallId: 'call', subagentSessionId: 'c' };
  const args = { subagent_type: 'explorer', title: 'Look' };
  const { applyUpdate, applyDisconnected } = useSubagentStore.getState();
  act(() => {
    test.emit({ type: 'streamStart' }, { type: 'toolCall', name: 'subagent', args, ...call });
    applyUpdate(test.id, { sessionId: 'c', state: { state: 'requires_action' } });
    test.emit({ type: 'toolCallResult', success: false, durationMs: 72_000, ...call });
  });
  expect(rows()).toEqual(['Subagent (explorer): LookRunning']);
  act(() => applyDisconnected(test.id));
  expect(rows()).toEqual(['Subagent (explorer): LookFailed · worked for 1m 12s']);
});

it('shows each subagent of a stored conversation once, with its recorded details', () => {
  const tool: TranscriptItem = { type: 'tool', id: 'call', name: 'subagent', args: {}, result: '' };
  test.emit(
    loaded([
      tool,
      record('a', { toolCallId: 'call', status: 'unknown', durationMs: 800 }),
      record('b', { description: ' Look ', status: 'aborted' }),
    ]),
  );
  render(<Session />);
  expect(rows()).toEqual(['Subagent (Agent)Finished · worked briefly', 'Subagent (Agent): LookAborted']);
});

it('shows a subagent live in its tab, and keeps the main conversation behind it', () => {
  act(() => {
    test.emit(loaded([reply('Of the parent')]), { type: 'streamStart' });
    test.emit({ type: 'toolCall', toolCallId: 'call', name: 'subagent', subagentSessionId: 'c' });
  });
  render(<Session />);
  click(/^Subagent/);
  expect(screen.getByText('Loading messages…')).toBeDefined();
  const { applyUpdate, applyNotifications } = useSubagentStore.getState();
  const say = (text: string) => {
    const update = { sessionUpdate: 'agent_message_chunk', messageId: 'm', content: { type: 'text', text } };
    act(() => applyNotifications(test.id, [{ sessionId: 'c', update }]));
  };
  act(() => applyUpdate(test.id, { sessionId: 'c', state: { state: 'running' } }));
  say('I look');
  say(' there');
  expect(screen.getByText('I look there')).toBeDefined();
  expect(screen.getByText('Of the parent').closest('[inert]')).not.toBeNull();
  act(() => test.emit({ type: 'requestApproval', toolCallId: 'asks', name: 'bash', args: {}, options: [] }));
  fireEvent.click(screen.getByRole('tab', { name: 'Needs you Main agent' }));
  expect(screen.queryByText('I look there')).toBeNull();
  expect(screen.getByText('Of the parent').closest('[inert]')).toBeNull();
});

it('shows a subagent once, with its whole log, after a reload while it was working', async () => {
  transcripts['/c.jsonl'] = [reply('From the start')];
  const call = { toolCallId: 'call', name: 'subagent', subagentSessionId: 'c' };
  test.emit(
    loaded([record('c', { toolCallId: 'call', status: 'running', sessionFile: '/c.jsonl' }), reply('Meanwhile')]),
    { type: 'streamStart' },
    { type: 'toolCall', ...call },
  );
  render(<Session />);
  expect(test.rows()).toEqual(['tool call', 'Meanwhile']);
  expect(rows()).toEqual(['Subagent (Agent)Running']);
  const { applyUpdate, applyNotifications } = useSubagentStore.getState();
  const update = { sessionUpdate: 'agent_message_chunk', messageId: 'm', content: { type: 'text', text: 'The rest' } };
  act(() => {
    applyUpdate(test.id, { sessionId: 'c', state: { state: 'running' } });
    applyNotifications(test.id, [{ sessionId: 'c', update }]);
    applyUpdate(test.id, { sessionId: 'c', state: { state: 'idle' } });
    test.emit({ type: 'toolCallResult', success: true, ...call });
  });
  expect(rows()).toEqual(['Subagent (Agent)Completed']);
  click(/^Subagent/);
  await poll();
  expect(screen.getByText('From the start')).toBeDefined();
});

it('shows the conversation of a finished subagent in a remote workspace, whose log is out of reach', () => {
  const environment = { kind: 'remote', workspaceId: 'harbour' };
  useSessionDataStore.setState({ sessions: [{ id: test.id, scope: 'chat', environment } as SessionMeta] });
  const call = { toolCallId: 'call', name: 'subagent', subagentSessionId: 'c' };
  test.emit(
    loaded([record('c', { toolCallId: 'call', sessionFile: '/there/c.jsonl' })]),
    { type: 'toolCall', ...call },
    { type: 'toolCallResult', success: true, ...call },
  );
  const { applyUpdate, applyNotifications } = useSubagentStore.getState();
  const text = (sessionUpdate: string, words: string) => ({
    sessionId: 'c',
    update: { sessionUpdate, messageId: words, content: { type: 'text', text: words } },
  });
  applyUpdate(test.id, { sessionId: 'c', state: { state: 'idle' } });
  applyNotifications(test.id, [text('user_message_chunk', 'Look'), text('agent_message_chunk', 'Found it')]);
  render(<Session />);
  click(/^Subagent/);
  expect(screen.getByText('Found it')).toBeDefined();
});

it('reads a stored transcript repeatedly, and does not re-render it if it is unchanged', async () => {
  test.emit(loaded([record('a', { sessionFile: '/a.jsonl' }), record('b', { description: 'No log' })]));
  render(<Session />);
  click('Subagent (Agent) Completed');
  expect(screen.getByText('Loading transcript…')).toBeDefined();
  await poll();
  expect(screen.getByText("Could not read this subagent's transcript.")).toBeDefined();
  transcripts['/a.jsonl'] = [];
  await poll();
  expect(screen.getByText('This subagent has not produced any output yet.')).toBeDefined();

  transcripts['/a.jsonl'] = [
    { type: 'user', content: 'Without an id' },
    reply('Found'),
    record('n', { description: 'Nested' }),
  ];
  await poll();
  const changes = vi.fn();
  const observer = new MutationObserver(changes);
  observer.observe(document.body, { subtree: true, childList: true, characterData: true });
  await poll();
  observer.disconnect();
  expect(changes).not.toHaveBeenCalled();

  // A tab that is opened from a subagent's own conversation appears beside those of the session.
  click(/Nested/);
  expect(tabsOf().instances.map(({ id }) => id)).toEqual(['subagent:a', 'subagent:n']);
  expect(screen.getByText('No transcript for this subagent.')).toBeDefined();
});

it('closes tabs with their button or the middle mouse button, and then shows the next one', () => {
  const { openSubagentTab } = useAgentTabStore.getState();
  for (const title of ['One', ' ', 'Three']) openSubagentTab(test.id, { id: title, title });
  render(<Session />);
  const strip = () => screen.getAllByRole('tab').map(({ textContent }) => textContent);
  expect(strip()).toEqual(['Main agent', 'One', 'Subagent', 'Three']);
  fireEvent.mouseDown(screen.getByRole('tab', { name: 'One' }), { button: 1 });
  // Otherwise the browser would paste the selected text.
  expect(fireEvent.mouseUp(document.body, { button: 1 })).toBe(false);
  expect([strip(), selected()]).toEqual([['Main agent', 'Subagent', 'Three'], 'Three']);
  fireEvent.click(screen.getByRole('tab', { name: 'Subagent' }));
  click('Close Subagent');
  expect(selected()).toBe('Three');
  click('Close Three');
  expect(selected()).toBe('Main agent');
});
