// What is shown if the code editor fails, and how the editor can be tried again.
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { loadable } from '@/ui/foundation/kit/loadable';
import { CodeEditorErrorBoundary } from './CodeEditorErrorBoundary';

afterEach(cleanup);

it('shows the plain text, and tries again on request or for another file', () => {
  let fails = true;
  let mounts = 0;
  const Editor = () => {
    if (fails) throw new Error('no editor today');
    return <p ref={(element) => void (element && mounts++)}>editor</p>;
  };
  const shown = (file: string) => (
    <CodeEditorErrorBoundary resetKey={file} fallback={<pre>text</pre>}>
      <Editor />
    </CodeEditorErrorBoundary>
  );
  const { rerender } = render(shown('a.ts'));
  expect(screen.getByText('Editor failed to render. Showing plain content.')).toBeTruthy();
  expect(screen.getByText('text')).toBeTruthy();

  fireEvent.click(screen.getByText('Retry'));
  expect(screen.getByText('text')).toBeTruthy();
  fails = false;
  fireEvent.click(screen.getByText('Retry'));
  expect(screen.queryByText('text')).toBeNull();

  fails = true;
  rerender(shown('a.ts'));
  expect(screen.getByText('text')).toBeTruthy();
  fails = false;
  rerender(shown('b.ts'));
  expect(screen.getByText('editor')).toBeTruthy();
  expect(mounts).toBe(2);
});

it('loads the code of the editor again on request', async () => {
  let isReadable = false;
  const Editor = loadable(async () => {
    if (!isReadable) throw new Error('too many open files');
    return () => <p>editor</p>;
  });
  render(
    <CodeEditorErrorBoundary resetKey="a.ts" fallback={<pre>text</pre>}>
      <Editor />
    </CodeEditorErrorBoundary>,
  );
  await screen.findByText('text');
  isReadable = true;
  fireEvent.click(screen.getByText('Retry'));
  await screen.findByText('editor');
});
