// Tests which document is shown and which is stopped, whatever the frames send. The test sends their messages itself.
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { DocumentFrame } from './DocumentFrame';

type Frame = HTMLElement & { contentWindow: object };

/** In the order in which they were created. */
let frames: Frame[];

beforeEach(() => {
  frames = [];
  const create = document.createElement.bind(document);
  vi.spyOn(document, 'createElement').mockImplementation((name: string) => {
    if (name !== 'iframe') return create(name);
    frames.push(Object.assign(create('div'), { contentWindow: { parent: window } }));
    return frames.at(-1)!;
  });
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

const version = (id: number) => <DocumentFrame document={{ id, path: '/s/index.html', text: '' }} onLink={() => {}} />;
const isStopped = () => screen.queryByText(/slowed down the whole window/) !== null;

/** Without a frame, the message comes from one that has been removed. */
function send(frame?: Frame, data = {}): void {
  window.dispatchEvent(new MessageEvent('message', { source: frame?.contentWindow as Window, data }));
}
function flood(frame?: Frame): void {
  for (let count = 0; count < 3000; count += 1) send(frame);
}
const draw = (frame?: Frame) => send(frame, { artifactDrawn: true });

it('shows the next version after a stopped one, whatever an older version still sends', () => {
  const { rerender } = render(version(1));
  act(() => draw(frames[0]));
  rerender(version(2));
  act(() => {
    flood(frames[1]);
    draw(frames[0]);
  });
  expect(isStopped()).toBe(true);
  rerender(version(3));
  act(() => draw(frames[2]));
  expect(isStopped()).toBe(false);
  expect(frames.map((frame) => frame.isConnected)).toEqual([false, false, true]);
});

it('stops a document whose own frames come and go, but ignores messages from before it was loaded', () => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(0);
  render(version(1));
  act(() => flood());
  expect(isStopped()).toBe(false);
  now.mockReturnValue(60_000);
  act(() => flood());
  expect(isStopped()).toBe(true);
});
