// Tests the overlay with a main process whose replies each test controls.
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { SessionMeta } from '@/shared/types/session';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { useChatStore, useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { SessionSearchOverlay } from './SessionSearchOverlay';

let calls: unknown[][];
let answers: Record<string, (...args: never[]) => unknown>;

beforeEach(() => {
  vi.useFakeTimers();
  calls = [];
  answers = {};
  useUiStore.setState({ searchOpen: false, activeAppMode: 'chat' });
  const operation =
    (name: string) =>
    async (...args: unknown[]) => {
      calls.push([name, ...args]);
      try {
        return { ok: true, data: await answers[name]?.(...(args as never[])) };
      } catch (error) {
        return { ok: false, error: { code: 'UNKNOWN', message: (error as Error).message } };
      }
    };
  vi.stubGlobal(
    'vexel',
    new Proxy({}, { get: (_, name: string) => (name === 'onMessage' ? () => () => {} : operation(name)) }),
  );
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const hit = (harnessSessionId: string, fields: Partial<SessionSearchHit> = {}): SessionSearchHit => ({
  tavrinSessionId: null,
  harnessSessionId,
  messageId: null,
  scope: 'code',
  title: harnessSessionId,
  updatedAt: null,
  matchedTerms: [],
  snippet: '',
  ...fields,
});
const callsOf = (name: string) => calls.filter(([called]) => called === name).map(([, ...args]) => args);
const press = (key: string, modifiers: object = {}) =>
  fireEvent.keyDown(document.activeElement ?? document.body, { key, ...modifiers });
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const field = () => screen.queryByRole<HTMLInputElement>('combobox');
const type = (value: string) => fireEvent.change(field()!, { target: { value } });
const active = () => screen.getByRole('option', { selected: true }).textContent;

async function search(query: string, ...hits: SessionSearchHit[]): Promise<void> {
  answers.searchSessions = () => ({ hits });
  render(<SessionSearchOverlay />);
  press('k', { ctrlKey: true });
  type(query);
  await pass(250);
}

it('opens and closes with its shortcut, and is empty each time', () => {
  render(<SessionSearchOverlay />);
  press('k', { ctrlKey: true, shiftKey: true });
  press('k', { metaKey: true, altKey: true });
  expect(field()).toBeNull();
  press('K', { metaKey: true });
  expect(document.activeElement).toBe(field());
  type('some');
  press('k', { ctrlKey: true });
  expect(field()).toBeNull();
  press('k', { ctrlKey: true });
  expect(field()!.value).toBe('');
  press('Escape');
  expect(field()).toBeNull();
});

it('searches once the user stops typing, and shows only the results of the latest query', async () => {
  const replies = new Map<string, (value: object) => void>();
  await search(' a ');
  expect(screen.queryByRole('listbox')).toBeNull();
  answers.searchSessions = (query: string) => new Promise((resolve) => replies.set(query, resolve));
  for (const query of ['ab', 'abc', 'abc ']) type(query);
  await pass(249);
  expect(calls).toEqual([]);
  await pass(1);
  screen.getByText('searching…');
  type('abcd');
  await pass(250);
  expect([...replies.keys()]).toEqual(['abc', 'abcd']);
  await act(async () => replies.get('abcd')!({ hits: [hit('new')] }));
  await act(async () => replies.get('abc')!({ hits: [hit('old')] }));
  expect(active()).toBe('new');
  answers.searchSessions = () => Promise.reject(new Error('Too long'));
  type('abcde');
  await pass(250);
  screen.getByText('Too long');
  expect(screen.queryByRole('option')).toBeNull();
});

it('opens a hit for the current text if Enter is pressed early, not one of the previous hits', async () => {
  useSessionDataStore.setState({ sessions: [{ id: 'new' } as SessionMeta] });
  await search('foo', hit('old', { tavrinSessionId: 'old' }));
  answers.searchSessions = () => ({ hits: [hit('new', { tavrinSessionId: 'new' })] });
  type('foo bar');
  press('Enter');
  expect(callsOf('openSession')).toEqual([]);
  await pass(250);
  await pass(500);
  expect(callsOf('openSession')).toEqual([['new']]);
});

it('creates a session for the conversation if its own was deleted since the search', async () => {
  useSessionDataStore.setState({ sessions: [] });
  await search('foo', hit('one', { tavrinSessionId: 'deleted', scope: 'design' }));
  answers.adoptHarnessSession = () => ({ sessionId: 'adopted', scope: 'code' });
  press('Enter');
  await pass(500);
  expect(callsOf('openSession')).toEqual([['adopted']]);
  expect(useUiStore.getState().activeAppMode).toBe('code');
});

it('never opens a conversation in another mode that the user chooses in the same moment', async () => {
  await search('foo', hit('one'));
  answers.adoptHarnessSession = () => ({ sessionId: 'late', scope: 'code' });
  press('Enter');
  await pass(50);
  useUiStore.setState({ activeAppMode: 'chat' });
  await pass(500);
  expect(useCodeSessionStore.getState().activeSessionId).toBe('late');
  expect(useChatStore.getState().activeSessionId).not.toBe('late');
});

it('is not disturbed by a conversation from the previous search that opens slowly', async () => {
  await search('foo', hit('one'));
  answers.adoptHarnessSession = () => ({ sessionId: 'slow', scope: 'code' });
  let opened = () => {};
  answers.openSession = () => new Promise<void>((resolve) => (opened = resolve));
  press('Enter');
  await pass(500);
  press('Escape');
  press('k', { ctrlKey: true });
  opened();
  await pass(500);
  expect(field()).not.toBeNull();

  answers.openSession = () => new Promise(() => {});
  for (const name of ['slow', 'next']) {
    answers.searchSessions = () => ({ hits: [hit(name)] });
    answers.adoptHarnessSession = () => ({ sessionId: name, scope: 'code' });
    type(name);
    await pass(250);
    press('Enter');
    await pass(500);
    expect(callsOf('openSession').at(-1)).toEqual([name]);
    press('Escape');
    press('k', { ctrlKey: true });
  }
});

it('opens nothing if the search is closed while a session is being created for the conversation', async () => {
  await search('foo', hit('one'));
  let adopted = (_: object) => {};
  answers.adoptHarnessSession = () => new Promise((resolve) => (adopted = resolve));
  press('Enter');
  press('Escape');
  adopted({ sessionId: 'adopted', scope: 'code' });
  await pass(500);
  expect(callsOf('openSession')).toEqual([]);
  expect(useUiStore.getState().activeAppMode).toBe('chat');
});

it('highlights the longest matching term', async () => {
  const matchedTerms = ['foo', 'foo bar'];
  await search('foo', hit('a', { matchedTerms, snippet: '…Foo  bar, foo…' }));
  expect(active()).toBe('a…Foo  bar, foo…');
  expect([...document.querySelectorAll('mark')].map((mark) => mark.textContent)).toEqual(['Foo  bar', 'foo']);
});

it('keeps the age of a conversation up to date', async () => {
  await search('foo', hit('a', { updatedAt: new Date().toISOString() }));
  screen.getByText('just now');
  await pass(2 * 60_000);
  screen.getByText('2m ago');
});

it('opens one conversation at a time in its own mode, and stays open if that fails', async () => {
  await search('foo', hit('one'), hit('two'), hit('three'));
  for (let step = 0; step < 5; step++) press('ArrowDown');
  expect(active()).toBe('three');
  for (let step = 0; step < 5; step++) press('ArrowUp');
  expect(active()).toBe('one');

  answers.adoptHarnessSession = () => Promise.reject(new Error('harness session not found'));
  press('Enter');
  screen.getByText('importing…');
  fireEvent.click(screen.getByText('two'));
  await pass(0);
  expect(callsOf('adoptHarnessSession')).toEqual([['one']]);
  expect(toast.getToasts()).toMatchObject([{ title: 'Error: harness session not found' }]);
  expect(screen.queryByText('importing…')).toBeNull();

  answers.adoptHarnessSession = () => ({ sessionId: 'adopted', scope: 'code' });
  fireEvent.click(screen.getByText('two'));
  await pass(500);
  expect(callsOf('openSession')).toEqual([['adopted']]);
  expect(useUiStore.getState().activeAppMode).toBe('code');
  expect(useCodeSessionStore.getState().activeSessionId).toBe('adopted');
  expect(field()).toBeNull();
});
