import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { diffTextsToFileModel } from '@/ui/components/diff/lineDiff';
import { ModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { loaded, testSession } from '@/ui/foundation/session/testing/testSession';
import { ToolCall } from './ToolCall';

vi.mock('@/ui/components/diff/lineDiff', { spy: true });

let test: ReturnType<typeof testSession>;
const emit: typeof test.emit = (...events) => act(() => test.emit(...events));
const onUserExpand = vi.fn();
/** The buttons that expand and collapse cards, but not the ones that open files. */
const headers = () => screen.queryAllByRole('button', { name: /^Edit/ });
const show = () =>
  render(
    <ModeSessionProvider value={{ store: test.store, scope: 'chat' }}>
      <ToolCall toolCallId="c" onUserExpand={onUserExpand} />
    </ModeSessionProvider>,
  );

beforeEach(() => {
  vi.clearAllMocks();
  test = testSession();
  test.actions.setActiveSession(test.id);
  const args = { path: '/work/a.ts', start: 3, end: 9 };
  emit(loaded([], { cwd: '/work' }), { type: 'toolCall', toolCallId: 'c', name: 'edit', args });
});

afterEach(cleanup);

const diffs = () => [
  { path: '/work/a.ts', oldText: 'one\n', newText: 'two\n' },
  { path: '/elsewhere/b.html', oldText: '', newText: '<b>bold</b>\n&amp;\n' },
];

it('shows each file with its counts, its lines as text on demand, and the beginning of the error', () => {
  const content = `[diff] /work/a.ts\n[diff] /elsewhere/b.html\n ${'x'.repeat(300)}`;
  emit({ type: 'toolCallResult', toolCallId: 'c', success: false, content, diffs: diffs() });
  show();
  expect(headers().map(({ textContent }) => textContent)).toEqual(['EditError+1 -1', 'EditError+2']);
  for (const path of ['a.ts', '/elsewhere/b.html']) expect(screen.getByTitle(path).textContent).toBe(path);
  screen.getByText(`${'x'.repeat(240)}…`);
  expect(screen.queryByRole('group')).toBeNull();

  fireEvent.click(headers()[1]!);
  expect(screen.getByRole('group').textContent).toBe('1+<b>bold</b>2+&amp;');
  fireEvent.click(headers()[1]!);
  expect(onUserExpand).toHaveBeenCalledOnce();
});

it('keeps a diff through updates without one, and calculates it only once even if its card is rebuilt', () => {
  emit({ type: 'toolCallUpdate', toolCallId: 'c', diffs: diffs() });
  const { unmount } = show();
  emit({ type: 'toolCallUpdate', toolCallId: 'c', status: 'in_progress', diffs: undefined });
  emit({ type: 'toolCallResult', toolCallId: 'c', success: true, diffs: undefined });
  unmount();
  show();
  expect(headers()).toHaveLength(2);
  expect(diffTextsToFileModel).toHaveBeenCalledTimes(2);
});

it('counts the changes in the output of an edit without diffs, and has details only after an error', () => {
  const { container } = show();
  emit({ type: 'toolCallResult', toolCallId: 'c', success: true, content: '--- a\n+++ b\n-x\n+y\n+z' });
  expect(container.textContent).toBe('Edited+2 -1a.ts:3-9');
  expect(headers()).toEqual([]);

  emit({ type: 'toolCallResult', toolCallId: 'c', success: false, content: 'No match' });
  expect(screen.queryByText('No match')).toBeNull();
  fireEvent.click(headers()[0]!);
  screen.getByText('No match');
});
