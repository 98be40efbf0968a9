// Which session a mode selects when its lists, filter or projects change.
import { beforeEach, expect, it } from 'vitest';
import { type ActiveProjectView, useSessionUiStore } from '../stores/sessionUiStore';
import { createSelectionGuard } from './selectionGuard';
import { useCodeSessionStore as store } from './sessionStore';
import { commitActiveSession } from './sessionStores';

const INITIAL = store.getState();
const PROJECT_A: ActiveProjectView = { view: 'project', projectId: 'a' };
const PROJECT_B: ActiveProjectView = { view: 'project', projectId: 'b' };
const filterBy = (activeProject: ActiveProjectView) => useSessionUiStore.setState({ activeProject });

/** Each letter is a session. The returned function shows new lists, and returns the session that has to be opened. */
function guard() {
  const keepValid = createSelectionGuard('code');
  const sessions = (letters: string) => [...letters].map((id) => ({ id }));
  return (visible: string, { available = visible, projectOrderKey = '' } = {}) =>
    keepValid({
      visible: sessions(visible),
      available: sessions(available),
      firstId: visible[0],
      filter: useSessionUiStore.getState().activeProject,
      projectOrderKey,
    });
}
const select = (id: string) => store.getState().setActiveSession(id);
const selected = () => store.getState().activeSessionId;

beforeEach(() => {
  filterBy({ view: 'all' });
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
  filterBy(PROJECT_A);
  show('a', { available: 'ab' });
  expect(selected()).toBe('a');

  select('b');
  show('ac', { available: 'abc' });
  expect(selected()).toBe('b');
  // All modes share the filter, so it may change while another mode is on screen.
  filterBy(PROJECT_B);
  guard()('c', { available: 'abc' });
  expect(selected()).toBe('c');
});

it('shows what was chosen last while another mode was on screen: a session or a project', () => {
  filterBy(PROJECT_A);
  select('a');
  guard()('a', { available: 'ab' });
  filterBy(PROJECT_B);
  commitActiveSession('code', 'a');
  guard()('b', { available: 'ab' });
  expect(selected()).toBe('a');
  filterBy({ view: 'project', projectId: 'c' });
  guard()('c', { available: 'abc' });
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
  filterBy(PROJECT_A);
  expect([show('ab'), selected()]).toEqual([undefined, undefined]);
});
