import type { Element, Root } from 'hast';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { CODE_RUN_CLASS } from './treeBlocks';
import { advanceRevealed, createWordFadeQueue, rehypeWordFade } from './wordFade';

beforeEach(() => void vi.useFakeTimers({ now: 1000 }));
afterEach(() => void vi.useRealTimers());

const element = (tagName: string, ...children: Element['children']): Element => ({
  type: 'element',
  tagName,
  properties: {},
  children,
});
const text = (value: string) => ({ type: 'text' as const, value });
const words = (from: number, to: number): string =>
  Array.from({ length: to - from }, (_, index) => `w${from + index}`).join(' ');

function spans(node: Root | Element): Element[] {
  return node.children.flatMap((child) =>
    child.type !== 'element' ? [] : child.tagName === 'span' ? [child] : spans(child),
  );
}

it('starts the words of a batch one after another, and none later than after 280 ms', () => {
  const queue = createWordFadeQueue();
  const render = (count: number) =>
    rehypeWordFade(queue)({ type: 'root', children: [element('p', text(words(0, count)))] });
  render(20);
  expect(queue.surfaceAt.map((at) => at - 1000)).toEqual([
    0,
    40,
    80,
    120,
    160,
    200,
    240,
    ...Array<number>(13).fill(280),
  ]);
  vi.setSystemTime(1100);
  render(24);
  expect(queue.surfaceAt.slice(20).map((at) => at - 1000)).toEqual([320, 360, 380, 380]);

  vi.setSystemTime(1400);
  advanceRevealed(queue, 1400);
  expect(queue.revealed).toBe(2);
});

it('continues a running fade when the text is rendered again or a word moves into other markup', () => {
  const queue = createWordFadeQueue();
  const render = (...children: Element['children']) => {
    const tree: Root = { type: 'root', children: [element('p', ...children), element('pre', text('no words'))] };
    rehypeWordFade(queue)(tree);
    return spans(tree).map((span) => span.properties.style);
  };
  expect(render(text('a **b'))).toEqual(['animation-delay: 0ms', 'animation-delay: 40ms']);
  vi.setSystemTime(1030);
  expect(render(text('a **b'))).toEqual(['animation-delay: 0ms', 'animation-delay: 40ms']);
  expect(render(text('a '), element('strong', text('b')))).toEqual(['animation-delay: 0ms', 'animation-delay: -30ms']);
});

it('shows words without a fade if too many arrive together, and never fades them later', () => {
  const queue = createWordFadeQueue();
  const render = () => {
    const tree: Root = { type: 'root', children: [element('p', text(words(0, 5000)))] };
    rehypeWordFade(queue)(tree);
    return (tree.children[0] as Element).children;
  };
  expect(render().at(-1)).toEqual(text(` ${words(300, 5000)}`));
  vi.setSystemTime(5000);
  advanceRevealed(queue, 5000);
  expect(queue.revealed).toBe(5000);
  expect(render()).toHaveLength(600);
});

it('fades in list markers and code backgrounds with their first word, and leaves code blocks unchanged', () => {
  const queue = createWordFadeQueue();
  const code = element('span', text('let code'));
  code.properties.className = [CODE_RUN_CLASS];
  const tree: Root = {
    type: 'root',
    children: [element('p', text('One '), element('code', text('two three'))), element('li', text('four')), code],
  };
  rehypeWordFade(queue)(tree);
  const [paragraph, item, run] = tree.children as Element[];
  expect((paragraph!.children.at(-1) as Element).properties.style).toBe('animation-delay: 40ms');
  expect(item!.properties).toEqual({ className: ['animate-ground-fade-in'], style: 'animation-delay: 120ms' });
  expect(run).toBe(code);
});
