// Which session a mode selects when its lists, filter or projects change.
import { cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { SessionMeta } from '@/shared/types/session';
import { useCodeSessionStore as store } from '@/ui/foundation/session/sessionStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { useModeSelectionGuard } from './useModeSelectionGuard';

const INITIAL = store.getState();
const PROJECT_A = { view: 'project', projectId: 'a' } as const;
const PROJECT_B = { view: 'project', projectId: 'b' } as const;
let calls: ReturnType<typeof stubBridge>;

beforeEach(() => {
  calls = stubBridge();
  store.setState(INITIAL, true);
  useSessionUiStore.setState({ activeProject: { view: 'all' } });
});
afterEach(cleanup);

const metas = (ids: string): SessionMeta[] =>
  [...ids].map((id) => ({ id, archived: id === id.toUpperCase(), createdAt: '2026-01-01' }) as SessionMeta);

interface Lists {
  /** One letter per session. Capitals are archived sessions. */
  visible: string;
  available?: string;
  order?: string;
}

function guard(first: Lists) {
  const { rerender, unmount } = renderHook(
    ({ visible, available, order }: Lists) =>
      useModeSelectionGuard('code', metas(visible), undefined, {
        projectOrderKey: order,
        availableSessions: available === undefined ? undefined : metas(available),
      }),
    { initialProps: first },
  );
  return { show: rerender, leave: unmount };
}
const select = (id: string) => store.getState().setActiveSession(id);
const selected = () => store.getState().activeSessionId;
const filterBy = (activeProject: typeof PROJECT_A | typeof PROJECT_B) => useSessionUiStore.setState({ activeProject });

it('selects the first session if the selected one is gone, and opens it with its draft', () => {
  select('b');
  store.getState().setDraft('b', 'typed');
  select('x');
  const { show } = guard({ visible: 'xAb' });
  expect(calls).toEqual([]);
  show({ visible: 'Ab' });
  expect(selected()).toBe('b');
  expect(calls).toEqual([['openSession', 'b', 'typed']]);
  show({ visible: 'A' });
  expect(selected()).toBe('A');
  calls.length = 0;
  show({ visible: '' });
  expect(selected()).toBeUndefined();
  expect(calls).toEqual([]);
});

it('keeps a selected session that isn’t in the lists, until another project is chosen', () => {
  select('new');
  const { show, leave } = guard({ visible: 'a' });
  show({ visible: 'ab' });
  expect(selected()).toBe('new');
  filterBy(PROJECT_A);
  show({ visible: 'a', available: 'ab' });
  expect(selected()).toBe('a');

  select('b');
  show({ visible: 'ac', available: 'abc' });
  expect(selected()).toBe('b');
  // All modes share the filter, so it may change while another mode is on screen.
  leave();
  filterBy(PROJECT_B);
  guard({ visible: 'c', available: 'abc' });
  expect(selected()).toBe('c');
});

it('follows the order of the projects only if it selected the session itself', () => {
  const { show } = guard({ visible: 'ab', order: '1' });
  expect(selected()).toBe('a');
  show({ visible: 'ba', order: '2' });
  expect(selected()).toBe('b');
  select('b');
  show({ visible: 'ab', order: '1' });
  expect(selected()).toBe('b');
});

it('leaves the composer of a new session alone', () => {
  store.getState().startComposingNew();
  const { show } = guard({ visible: 'a' });
  filterBy(PROJECT_A);
  show({ visible: 'ab' });
  expect(selected()).toBeUndefined();
  expect(calls).toEqual([]);
});
