/*
 * Makes loading the old conversation fail with a stub provider, and checks that `isRunning` alone
 * decides between a fallback and a rethrown error.
 */
import { expect, it, vi } from 'vitest';
import type { LocalSessionProvider } from '../types';
import { createOrLoadSession } from './sessionState';

it.each([
  ['starts a new conversation if the agent cannot load the old one', true],
  ['keeps the conversation for the next attempt if the agent has exited', false],
])('%s', async (_, isRunning) => {
  const newSession = vi.fn(async () => ({ sessionId: 'new' }));
  const loadSession = async () => Promise.reject(new Error('gone'));
  const provider = { isRunning, loadSession, newSession } as unknown as LocalSessionProvider;
  const opened = createOrLoadSession(provider, { cwd: '/', sessionId: 's1', acpSessionId: 'old' });
  // The application's id `s1` is kept, while the agent's id changes from `old` to `new`.
  if (isRunning) expect(await opened).toMatchObject({ acpSessionId: 'new', id: 's1' });
  else await expect(opened).rejects.toThrow('gone');
  // The rejection alone wouldn't prove that no replacement conversation was opened.
  expect(newSession).toHaveBeenCalledTimes(isRunning ? 1 : 0);
});
