import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { StatusRegion } from '@/ui/foundation/kit/StatusRegion';
import { ModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { stubBridge, testSession } from '@/ui/foundation/session/testing/testSession';
import type { ElicitationRequest } from '@/ui/foundation/session/types';
import { showToast } from '@/ui/foundation/toast';
import { Elicitation } from './Elicitation';

vi.mock('@/ui/foundation/toast');

let test: ReturnType<typeof testSession>;
let questions = 0;

function ask(kind: ElicitationRequest['kind']): string {
  const id = `question ${++questions}`;
  act(() => test.emit({ type: 'elicitationRequest', id, kind, title: id, options: ['A', 'B', 'C'] }));
  return id;
}
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });
const click = (name: string, detail = 1) => fireEvent.click(button(name), { detail });
const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Type your answer below:' });
const type = (value: string) => fireEvent.change(field(), { target: { value } });

beforeEach(() => {
  // There is no layout here, so the field would never be in view.
  vi.spyOn(document, 'elementFromPoint').mockImplementation(() => document.querySelector('textarea'));
  test = testSession();
  test.actions.setActiveSession(test.id);
  render(
    <ModeSessionProvider value={{ store: test.store, scope: 'chat' }}>
      <Elicitation />
    </ModeSessionProvider>,
  );
});

afterEach(cleanup);

it.each([
  ['confirm', ['Yes'], { value: true, cancelled: false }],
  ['confirm', ['No'], { value: false, cancelled: false }],
  ['select', ['Submit', 'A', 'B', 'B', 'Submit'], { value: 'B', cancelled: false }],
  ['select', ['A', 'Cancel'], { cancelled: true }],
  ['multiSelect', ['C', 'B', 'A', 'B', 'Submit'], { value: 'A, C', cancelled: false }],
  ['multiSelect', ['Submit'], { value: '', cancelled: false }],
  ['input', ['Submit'], { value: '', cancelled: false }],
] as const)('answers a %s after %j', (kind, clicks, reply) => {
  const calls = stubBridge();
  const id = ask(kind);
  for (const name of clicks) click(name);
  expect(calls).toStrictEqual([['elicitationResponse', id, reply]]);
  expect(screen.queryByRole('dialog')).toBeNull();
});

it('is announced, unless it receives the focus and is read out anyway', () => {
  render(<StatusRegion />);
  const announced = () => [...screen.getByRole('status').children].map((line) => line.getAttribute('data-text'));
  const before = announced();
  ask('input');
  expect(announced()).toEqual(before);
  stubBridge();
  click('Cancel');
  const id = ask('confirm');
  expect(announced().at(-1)).toBe(id);
});

it('sends the text unchanged with Enter, but not with Shift, a held key or the end of a composition', () => {
  const calls = stubBridge();
  const id = ask('input');
  expect(document.activeElement).toBe(field());
  type('  two\nlines ');
  for (const how of [{ shiftKey: true }, { repeat: true }, { isComposing: true }])
    fireEvent.keyDown(field(), { key: 'Enter', ...how });
  expect(calls).toEqual([]);
  fireEvent.keyDown(field(), { key: 'Enter' });
  expect(calls).toEqual([['elicitationResponse', id, { value: '  two\nlines ', cancelled: false }]]);
});

it.each([
  ['confirm', 'Yes'],
  ['multiSelect', 'Submit'],
  ['input', 'Cancel'],
] as const)('asks one question at a time; a double click answers only the first %s', (kind, name) => {
  const calls = stubBridge();
  const [first, second] = [ask(kind), ask(kind)];
  click(name);
  click(name, 2);
  expect(calls.map(([, id]) => id)).toEqual([first]);
  screen.getByRole('dialog', { name: second });
});

it('keeps the text while collapsed, and opens the next question expanded and empty', () => {
  const [first, second] = [ask('input'), ask('input')];
  type('half');
  click(`Collapse question: ${first}`);
  click(`Expand question: ${first}`);
  expect(field().value).toBe('half');
  click(`Collapse question: ${first}`);
  act(() => test.emit({ type: 'elicitationCancelled', requestId: first }));
  button(`Collapse question: ${second}`);
  expect(field().value).toBe('');
});

it('keeps an unfinished answer after a reload', async () => {
  const id = ask('input');
  type('Half an answer');
  vi.resetModules();
  const reloaded = await import('./answerDrafts');
  expect(reloaded.takeAnswerDraft(id)?.text).toBe('Half an answer');
});

it('asks again, with the typed text, if sending the answer fails', async () => {
  stubBridge({ elicitationResponse: () => Promise.reject(new Error('The bridge is down')) });
  ask('input');
  type('A long answer');
  click('Submit');
  expect(screen.queryByRole('dialog')).toBeNull();
  await screen.findByRole('dialog');
  expect(field().value).toBe('A long answer');
  expect(showToast).toHaveBeenCalledWith('error', expect.stringContaining('The bridge is down'));
});

it.each([
  ['an unfinished prompt', '<div contenteditable="true" tabindex="0">Half a</div>', false],
  ['another field', '<input>', false],
  ['a web page that is still loading', '<div data-takes-text="view" tabindex="-1"></div>', false],
  ['an empty composer', '<div contenteditable="true" tabindex="0"></div>', true],
])('takes the focus from %s only if that interrupts no typing', (_place, html, takes) => {
  const { container } = render(<div dangerouslySetInnerHTML={{ __html: html }} />);
  container.querySelector<HTMLElement>('input, [tabindex]')!.focus();
  ask('input');
  expect(document.activeElement === field()).toBe(takes);
});

it('leaves the focus where it is if other requests hide the field', () => {
  vi.spyOn(document, 'elementFromPoint').mockReturnValue(document.body);
  ask('input');
  expect(document.activeElement).not.toBe(field());
});

it('moves a typed answer into the composer only if its question disappears unanswered', () => {
  stubBridge();
  ask('input');
  type('Sent');
  click('Submit');
  const id = ask('input');
  type('Half an answer');
  act(() => test.actions.setActiveSession('another'));
  act(() => test.actions.setActiveSession(test.id));
  expect(test.session().draft).toBe('');
  act(() => test.emit({ type: 'elicitationCancelled', requestId: id }));
  expect(test.session().draft).toBe('Half an answer');

  const unseen = ask('input');
  type('Another half');
  act(() => test.actions.setActiveSession('another'));
  act(() => test.emit({ type: 'elicitationCancelled', requestId: unseen }));
  expect(test.session().draft).toBe('Another half\nHalf an answer');
});
