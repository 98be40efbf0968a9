// Which session a mode selects when its lists, filter or projects change.
import { beforeEach, expect, it } from 'vitest';
import type { ActiveProjectView } from '../stores/sessionUiStore';
import { whileOpening } from './openRequests';
import { createSelectionGuard } from './selectionGuard';
import { useCodeSessionStore as store } from './sessionStore';

const INITIAL = store.getState();
const PROJECT_A: ActiveProjectView = { view: 'project', projectId: 'a' };
const PROJECT_B: ActiveProjectView = { view: 'project', projectId: 'b' };
let filter: ActiveProjectView;

/** Each letter is a session. The returned function shows new lists, and returns the session that has to be opened. */
function guard() {
  const keepValid = createSelectionGuard('code');
  const sessions = (letters: string) => [...letters].map((id) => ({ id }));
  return (visible: string, { available = visible, projectOrderKey = '' } = {}) =>
    keepValid({
      visible: sessions(visible),
      available: sessions(available),
      firstId: visible[0],
      filter,
      projectOrderKey,
    });
}
const select = (id: string) => store.getState().setActiveSession(id);
const selected = () => store.getState().activeSessionId;

beforeEach(() => {
  filter = { view: 'all' };
  // The mode remembers the filter of the previous test.
  guard()('');
  store.setState(INITIAL, true);
});

it('selects the first session if the selected one is gone', () => {
  select('x');
  const show = guard();
  expect([show('xab'), selected()]).toEqual([undefined, 'x']);
  expect([show('ab'), selected()]).toEqual(['a', 'a']);
  expect([show(''), selected()]).toEqual([undefined, undefined]);
});

it("keeps a selected session that isn't in the lists, until another project is chosen", () => {
  select('new');
  const show = guard();
  show('a');
  show('ab');
  expect(selected()).toBe('new');
  filter = PROJECT_A;
  show('a', { available: 'ab' });
  expect(selected()).toBe('a');

  select('b');
  show('ac', { available: 'abc' });
  expect(selected()).toBe('b');
  // All modes share the filter, so it may change while another mode is on screen.
  filter = PROJECT_B;
  guard()('c', { available: 'abc' });
  expect(selected()).toBe('c');
});

it('keeps a session that is still being opened, until another project is chosen', () => {
  void whileOpening('slow', () => new Promise(() => {}));
  select('slow');
  filter = PROJECT_A;
  const show = guard();
  show('a', { available: 'a' });
  show('ab', { available: 'ab' });
  expect(selected()).toBe('slow');
  filter = PROJECT_B;
  show('c', { available: 'abc' });
  expect(selected()).toBe('c');
});

it('follows the order of the projects only if it selected the session itself', () => {
  const show = guard();
  show('ab', { projectOrderKey: '1' });
  expect(selected()).toBe('a');
  show('ba', { projectOrderKey: '2' });
  expect(selected()).toBe('b');
  select('b');
  show('ab', { projectOrderKey: '1' });
  expect(selected()).toBe('b');
});

it('leaves the composer of a new session alone', () => {
  store.getState().startComposingNew();
  const show = guard();
  show('a');
  filter = PROJECT_A;
  expect([show('ab'), selected()]).toEqual([undefined, undefined]);
});
