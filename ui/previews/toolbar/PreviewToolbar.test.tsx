import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { PreviewToolbar } from './PreviewToolbar';

afterEach(cleanup);

const onGoTo = vi.fn();

function Toolbar({ initialScale = 1, onFitPage }: { initialScale?: number; onFitPage?: () => void }) {
  const [scale, setScale] = useState(initialScale);
  return (
    <>
      <PreviewToolbar
        idPrefix="pdf"
        itemLabel="page"
        current={3}
        count={5}
        disabled={false}
        onGoTo={onGoTo}
        zoom={{ scale, canFitWidth: true, onScaleChange: setScale, onFitWidth: () => {}, onFitPage }}
      />
      <output>{scale}</output>
    </>
  );
}

const scale = () => Number(screen.getByRole('status').textContent);
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });
const field = (name: string) => screen.getByRole<HTMLInputElement>('spinbutton', { name });
const type = (name: string, value: string) => {
  field(name).focus();
  fireEvent.change(field(name), { target: { value } });
  fireEvent.keyDown(field(name), { key: 'Enter' });
};

it.each([
  [1, 1.25, 0.75],
  [0.8333, 1, 0.75],
  [1.1, 1.25, 1],
  [0.3, 0.5, 0.25],
  [4.9, 5, 4.75],
])('steps from %d up to %d and down to %d, with the buttons and the keys', (from, up, down) => {
  const results = [
    () => fireEvent.click(button('Zoom in')),
    () => fireEvent.keyDown(field('Zoom level'), { key: 'ArrowUp' }),
    () => fireEvent.click(button('Zoom out')),
    () => fireEvent.keyDown(field('Zoom level'), { key: 'ArrowDown' }),
  ].map((step) => {
    render(<Toolbar initialScale={from} />);
    step();
    const result = scale();
    cleanup();
    return result;
  });
  expect(results).toEqual([up, up, down, down]);
});

it('stops at both ends', () => {
  render(<Toolbar initialScale={5} />);
  expect(button('Zoom in').disabled).toBe(true);
  fireEvent.keyDown(field('Zoom level'), { key: 'ArrowUp' });
  expect(scale()).toBe(5);
  type('Zoom level', '7');
  expect(scale()).toBe(0.25);
  expect(button('Zoom out').disabled).toBe(true);
  fireEvent.click(button('Reset zoom to 100%'));
  expect(scale()).toBe(1);
  expect(button('Reset zoom to 100%').disabled).toBe(true);
});

it.each([
  ['110', 1.1],
  ['1000', 5],
  ['', 0.8333],
])('converts the typed percentage %j to a scale of %d', (typed, expected) => {
  render(<Toolbar initialScale={0.8333} />);
  expect(field('Zoom level').value).toBe('83');
  type('Zoom level', typed);
  expect(scale()).toBe(expected);
  expect(field('Zoom level').value).toBe(String(Math.round(expected * 100)));
});

it('goes only to pages that exist, once for each typed number', () => {
  onGoTo.mockClear();
  render(<Toolbar />);
  for (const typed of ['0', '6', '', '3.7', '5']) {
    type('page number', typed);
    expect(field('page number').value).toBe('3');
  }
  fireEvent.keyDown(field('page number'), { key: 'ArrowUp' });
  fireEvent.click(button('Previous page'));
  expect(onGoTo.mock.calls).toEqual([[3], [5], [4], [2]]);
});
