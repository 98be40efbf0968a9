// Tests what the pane beside a design conversation requests from the main process, and its errors.
import { act, cleanup, render, renderHook, screen } from '@testing-library/react';
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { DesignModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { useDesignSessionStore } from '@/ui/foundation/session/sessionStore';
import { loaded, stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useDesignArtifactStore } from '@/ui/foundation/stores/designArtifactStore';
import { ArtifactFrame } from './ArtifactFrame';
import { useArtifact } from './useArtifact';

let calls: ReturnType<typeof stubBridge>;

beforeEach(() => {
  useDesignArtifactStore.setState(useDesignArtifactStore.getInitialState());
  calls = stubBridge({
    isFullScreen: () => false,
    readArtifact: () => {
      throw new Error('Too large');
    },
  });
});
afterEach(cleanup);

it('watches the session on screen, checks it again after each turn, and knows the files that its tool calls changed', () => {
  const emit = (...events: MainEvent[]) => act(() => events.forEach(useDesignSessionStore.getState().applyEvent));
  for (const sessionId of ['a', 'b']) emit({ sessionId, ...loaded([], { cwd: '/p/site' }) });
  const { rerender, unmount } = renderHook(({ id, project }) => useArtifact(id, project), {
    initialProps: { id: 'a', project: 'p' },
    wrapper: DesignModeSessionProvider,
  });
  const requests = () => calls.splice(0).map(([name, target]) => `${name} ${JSON.stringify(target)}`);
  const a = '{"sessionId":"a","projectId":"p"}';
  expect(requests()).toEqual([`watchArtifact ${a}`]);

  const diffs = [
    { path: '/w/new.html', oldText: '', newText: 'x' },
    { path: '/w/gone.html', oldText: 'x', newText: '' },
    { path: '/w/a.css', oldText: '', newText: 'x' },
    { path: '..\\w\\notes.md', oldText: 'x', newText: 'y' },
  ];
  emit(
    { type: 'streamStart', sessionId: 'a' },
    { type: 'toolCall', sessionId: 'a', toolCallId: 't', name: 'fetch', args: { url: 'https://a.b/Page.HTML' } },
    { type: 'toolCallUpdate', sessionId: 'a', toolCallId: 't', diffs, locations: [{ path: '/w/new.html' }] },
  );
  const paths = ['/w/new.html', '../w/notes.md', 'https://a.b/Page.HTML'];
  expect(useDesignArtifactStore.getState()).toMatchObject({ sessionPaths: paths, accessedPaths: [] });
  expect(requests()).toEqual([]);
  emit({ type: 'agentDone', sessionId: 'a', aborted: false });
  expect(useDesignArtifactStore.getState().accessedPaths.slice(0, 2)).toEqual(['/w/new.html', '/p/w/notes.md']);
  expect(requests()).toEqual([`watchArtifact ${a}`]);
  emit({ type: 'streamStart', sessionId: 'a' });
  emit({ type: 'streamCancelling', sessionId: 'a' });
  emit({ type: 'agentDone', sessionId: 'a', aborted: false });
  expect(requests()).toEqual([]);

  rerender({ id: 'b', project: '' });
  expect(requests()).toEqual([`stopWatchArtifact ${a}`, 'watchArtifact {"sessionId":"b"}']);
  expect(useDesignArtifactStore.getState()).toMatchObject({ activeSessionId: 'b', sessionPaths: [] });
  unmount();
  expect(requests()).toEqual(['stopWatchArtifact {"sessionId":"b"}']);
});

it('says if the chosen artifact can’t be read, and doesn’t show another one under its name', async () => {
  render(<ArtifactFrame />);
  screen.getByText('No artifact yet. Ask the design agent to build one.');
  expect(screen.queryByRole('button')).toBeNull();

  const [notes, page] = ['notes.md', 'page.html'].map((name) => ({ path: `/s/${name}`, name, mtimeMs: 0 }));
  const push = () =>
    useDesignArtifactStore.getState().applyEvent({
      type: 'artifactChanged',
      artifacts: [
        { ...notes!, kind: 'md' },
        { ...page!, kind: 'html' },
      ],
      preview: { path: notes!.path, content: 'Some notes', kind: 'md' },
    });
  await act(async () => push());
  // The Markdown renderer is loaded when it is first needed.
  await screen.findByText('Some notes');
  const picker = screen.getByRole('button', { name: 'Artifact' });
  await act(async () => void picker.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  await act(async () => screen.getByRole('menuitem', { name: 'page.html (HTML)' }).click());
  screen.getByText("This artifact can't be shown.");
  const notices = () => toast.getToasts().map((notice) => 'title' in notice && notice.title);
  expect(notices()).toEqual(['Error: Error: Too large']);
  toast.dismiss();
  // This artifact wasn't requested by the user, so there is no notice.
  await act(async () => push());
  expect(notices()).toEqual([]);
});
