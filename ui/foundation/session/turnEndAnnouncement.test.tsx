import { act, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { StatusRegion } from '../kit/StatusRegion';
import { loaded, testSession } from './testing/testSession';
import { announceTurnEnd } from './turnEndAnnouncement';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it('announces the end of a turn, including the reply if it is short, but leaves failures to their alert', () => {
  render(<StatusRegion />);
  const endTurn = (reply: string, { aborted = false, fails = false } = {}) => {
    const test = testSession();
    test.emit(loaded([{ type: 'user', messageId: 'u1', content: 'Hello' }]), { type: 'streamStart' });
    if (reply) test.emit({ type: 'streamToken', messageId: 'a1', token: reply });
    if (fails) test.emit({ type: 'error', text: 'No answer' });
    test.emit({ type: 'agentDone', aborted });
    document.body.insertAdjacentHTML('beforeend', `<p data-message-row="a1"><b data-copy-root>${reply}</b></p>`);
    act(() => {
      announceTurnEnd(test.session(), aborted);
      vi.runAllTimers();
    });
    document.querySelector('[data-message-row]')!.remove();
    return screen.getByRole('status').lastElementChild?.getAttribute('data-text');
  };
  expect(endTurn('All tests pass.')).toBe('Vexel: All tests pass.');
  expect(endTurn('On and on. '.repeat(100))).toBe('Vexel has replied.');
  expect(endTurn('')).toBe('Vexel has finished.');
  expect(endTurn('I begin', { aborted: true })).toBe('Stopped');
  // Nothing new is announced.
  expect(endTurn('I begin', { fails: true })).toBe('Stopped');
});
