import { render } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { useMonotonicHeight } from './useMonotonicHeight';

const Row = ({ streaming }: { streaming: boolean }) => (
  <div ref={useMonotonicHeight(streaming)}>
    <p />
  </div>
);

it('keeps the height of a streaming reply until it stays shorter or ends, even if it ends out of view', () => {
  const { container, rerender } = render(<Row streaming />);
  const row = container.firstElementChild as HTMLElement;
  const renderWith = (...heights: number[]) => {
    for (const height of heights) {
      Object.defineProperty(row.firstElementChild, 'scrollHeight', { value: height, configurable: true });
      rerender(<Row streaming />);
    }
  };
  renderWith(120, 90, 90, 120, 90, 90);
  expect(row.style.minHeight).toBe('120px');
  // A diagram has replaced its source, and the text below it grows.
  renderWith(95);
  expect(row.style.minHeight).toBe('');
  renderWith(100, 90);
  expect(row.style.minHeight).toBe('100px');

  row.checkVisibility = () => false;
  rerender(<Row streaming={false} />);
  expect(row.style.minHeight).toBe('');
});

it('leaves no gap below a streaming reply that needs fewer lines in a wider window', () => {
  let resized = () => {};
  const observer = vi.spyOn(globalThis, 'ResizeObserver').mockImplementation(function (callback) {
    resized = callback as () => void;
    return { observe() {}, unobserve() {}, disconnect() {} };
  });
  const { container, rerender } = render(<Row streaming />);
  const row = container.firstElementChild as HTMLElement;
  Object.defineProperty(row.firstElementChild, 'scrollHeight', { value: 120, configurable: true });
  for (let update = 0; update < 2; update++) rerender(<Row streaming />);
  expect(row.style.minHeight).toBe('120px');
  Object.defineProperty(row, 'clientWidth', { value: 900 });
  resized();
  expect(row.style.minHeight).toBe('');
  observer.mockRestore();
});
