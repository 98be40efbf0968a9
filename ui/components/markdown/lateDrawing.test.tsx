import { act, render } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { Markdown } from './Markdown';

it('draws the end of a long conversation at once, and the rest when the user comes near it', async () => {
  const observed: Element[] = [];
  let notify: (entries: { isIntersecting: boolean; target: Element }[]) => void = () => undefined;
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(callback: typeof notify) {
        notify = callback;
      }
      observe = (element: Element) => observed.push(element);
      unobserve = () => undefined;
    },
  );
  const texts = Array.from({ length: 60 }, (_, index) => `**${index}** ${'x'.repeat(1000)}`);
  const { container } = render(texts.map((text) => <Markdown key={text}>{text}</Markdown>));
  await act(async () => undefined);
  const isDrawn = (index: number): boolean => container.children[index]!.querySelector('strong') !== null;
  expect([0, 45, 59].map(isDrawn)).toEqual([true, false, true]);
  expect(container.children[45]!.textContent).toBe(texts[45]);

  act(() => notify([{ isIntersecting: true, target: container.children[45]! }]));
  expect([45, 46].map(isDrawn)).toEqual([true, false]);
  vi.unstubAllGlobals();
});
