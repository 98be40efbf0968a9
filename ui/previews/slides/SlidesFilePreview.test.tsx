// What the preview requests from the slide renderer, which needs a real page, and how it handles the results.
import { QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { invalidateRepoCache } from '@/ui/components/workspace/invalidateRepoCache';
import { queryClient } from '@/ui/foundation/queryClient';
import { SlidesFilePreview } from './SlidesFilePreview';
import type { Deck } from './slideViewers';

const renderer = vi.hoisted(() => ({ openDeck: vi.fn() }));
vi.mock('./slideViewers', () => renderer);

const fsReadSlides = vi.fn();
/** The decks whose worker is running. */
const open = new Set<string>();
const showSlides = vi.fn<Deck['show']>();
const viewer = { setScale: vi.fn(), goToSlide: vi.fn(), fitWidth: vi.fn(), fitPage: vi.fn(), destroy: vi.fn() };
const NOTICE = "This slide deck can't be previewed here.";

/** The text of a file is its number of slides. Any other text isn't a deck. */
const deckOf = (base64: string): Deck => {
  if (Number.isNaN(Number(base64))) throw new Error('no deck');
  open.add(base64);
  return { slideCount: Number(base64), show: showSlides, destroy: () => open.delete(base64) };
};
const write = (base64: string | null) =>
  act(async () => {
    fsReadSlides.mockResolvedValue({ ok: true, data: { base64, mimeType: null } });
    await invalidateRepoCache(queryClient, '/work');
  });
const show = (filePath = 'deck.pptx') =>
  render(
    <QueryClientProvider client={queryClient}>
      <SlidesFilePreview cwd="/work" filePath={filePath} inactive={false} mimeType={null} onOpenExternal={() => {}} />
    </QueryClientProvider>,
  );
/** The number of slides appears a moment before the viewer exists. */
const opened = async (slideCount: number) => {
  await screen.findByText(`/ ${slideCount}`);
  await act(async () => {});
};
const number = () => screen.getByRole<HTMLInputElement>('spinbutton', { name: 'slide number' });
const press = (key: string, target: Element = screen.getByRole('group', { name: 'Slide' })) =>
  fireEvent.keyDown(target, { key });
const shown = () => showSlides.mock.lastCall!;

beforeEach(async () => {
  const answered = async () => ({ ok: true });
  vi.stubGlobal('vexel', { fsReadSlides, watchFiles: answered, stopWatchFiles: answered });
  vi.clearAllMocks();
  open.clear();
  renderer.openDeck.mockImplementation(async (base64: string) => deckOf(base64));
  showSlides.mockReturnValue(viewer);
  await write('3');
});
afterEach(() => {
  cleanup();
  queryClient.clear();
});

it('turns the slides with the keys, and stays within the deck', async () => {
  show();
  await opened(3);
  const seen = ['PageUp', 'ArrowRight', 'PageDown', 'ArrowRight', 'ArrowLeft'].map((key) => {
    press(key);
    return number().value;
  });
  expect(seen).toEqual(['1', '2', '3', '3', '2']);
  press('PageDown', number());
  expect(number().value).toBe('2');
  expect(viewer.goToSlide.mock.calls).toEqual([[2], [3], [2]]);
});

it('keeps the focus when a button is disabled, a number has been typed, or the file changes', async () => {
  show();
  await screen.findByText('/ 3');
  fireEvent.click(screen.getByRole('button', { name: 'Paged mode' }));
  const slides = screen.getByRole('group', { name: 'Slide' });
  const next = () => screen.getByRole('button', { name: 'Next slide' });
  next().focus();
  fireEvent.click(next());
  expect(document.activeElement).toBe(next());
  fireEvent.click(next());
  expect(document.activeElement).toBe(slides);
  number().focus();
  press('Enter', number());
  expect(document.activeElement).toBe(slides);
  number().focus();
  await write('5');
  await screen.findByText('/ 5');
  expect(document.activeElement).toBe(slides);
});

it("follows the user's scrolling without scrolling again, and keeps the slide in another mode", async () => {
  show();
  await opened(3);
  act(() => shown()[2].onSlideVisible(2));
  expect(number().value).toBe('2');
  expect(viewer.goToSlide).not.toHaveBeenCalled();
  act(() => shown()[2].onScaleChange(0.6));
  fireEvent.click(screen.getByRole('button', { name: 'Paged mode' }));
  expect(viewer.destroy).toHaveBeenCalledOnce();
  expect(shown()).toMatchObject([{}, 'paged', { slide: 2, scale: 0.6 }]);
  expect(renderer.openDeck).toHaveBeenCalledOnce();
});

it('recovers from a partly written file, at the same slide', async () => {
  show();
  await opened(3);
  press('PageDown');
  await write('half');
  await screen.findByText(NOTICE);
  await write('5');
  await opened(5);
  expect(shown()[2].slide).toBe(2);
  expect([...open]).toEqual(['5']);
});

it('opens a deck again after it was missing for a while', async () => {
  show();
  await opened(3);
  await write(null);
  await screen.findByText(NOTICE);
  await write('3');
  await opened(3);
  // The first deck isn't shown again, because its worker has ended.
  expect(showSlides).toHaveBeenCalledTimes(2);
});

it('closes a deck that was loaded too late', async () => {
  let load = () => {};
  const loaded = new Promise<void>((resolve) => (load = resolve));
  renderer.openDeck.mockImplementation((base64: string) => loaded.then(() => deckOf(base64)));
  const { unmount } = show();
  await expect.poll(() => renderer.openDeck.mock.calls.length).toBe(1);
  unmount();
  await act(async () => load());
  expect(showSlides).not.toHaveBeenCalled();
  expect(open.size).toBe(0);
});

it.each([
  ['a deck without slides', 'deck.pptx', '0'],
  ['an empty file', 'deck.pptx', ''],
  ['a file that cannot be read', 'deck.pptx', null],
  ['a deck of another program', 'talk.key', '3'],
])('shows the notice for %s', async (_, filePath, base64) => {
  await write(base64);
  show(filePath);
  await screen.findByText(NOTICE);
});

it('shows the notice if the renderer fails later', async () => {
  show();
  await opened(3);
  act(() => shown()[2].onError());
  await screen.findByText(NOTICE);
  expect(viewer.destroy).toHaveBeenCalledOnce();
});
