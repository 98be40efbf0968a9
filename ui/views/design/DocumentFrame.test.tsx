// Which document shows, and which one is stopped, whatever the frames send. The test speaks for them.
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { DocumentFrame } from './DocumentFrame';

type Frame = HTMLElement & { contentWindow: object };

/** In the order in which they were made. */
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
const isStopped = () => screen.queryByText(/kept the whole window busy/) !== null;

/** From a frame that has gone, if none is given. */
function send(frame?: Frame, data = {}): void {
  window.dispatchEvent(new MessageEvent('message', { source: frame?.contentWindow as Window, data }));
}
function flood(frame?: Frame): void {
  for (let count = 0; count < 3000; count += 1) send(frame);
}
const draw = (frame?: Frame) => send(frame, { artifactDrawn: true });

it('shows the next version after one that was stopped, whatever the one before that still sends', () => {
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

it('stops a document whose own frames come and go, but not for what was sent before it came', () => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(0);
  render(version(1));
  act(() => flood());
  expect(isStopped()).toBe(false);
  now.mockReturnValue(60_000);
  act(() => flood());
  expect(isStopped()).toBe(true);
});
