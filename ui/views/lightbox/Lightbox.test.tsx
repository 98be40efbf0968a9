/*
 * Drives the lightbox as a user would, with keys, clicks and pointer events, and reads the result
 * from the heading, the status line and the image's transform. Images enter through the shared
 * store, which outlives a test and so has to be closed after each one. The dialog is loaded
 * lazily, so open() waits for it before it returns its helpers.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { openLightboxAtAttachment, useLightboxStore } from '@/ui/foundation/stores/lightboxStore';
import { Lightbox } from './Lightbox';

// Stubs, so that calls to these two methods neither fail nor do anything.
Element.prototype.scrollIntoView = () => {};
Element.prototype.setPointerCapture = () => {};

afterEach(() => {
  cleanup();
  useLightboxStore.getState().close();
});

/**
 * Two files share a name, so only the folder tells them apart.
 */
const IMAGES = ['x/a.png', 'y/a.png', 'b.png'].map((path) => ({ path, mimeType: 'image/png', data: 'AA==' }));

async function open(images: typeof IMAGES, index: number) {
  render(<Lightbox />);
  await act(async () => {
    // Loads the module in advance, so the lazy import has little left to wait for.
    await import('./LightboxDialog');
    openLightboxAtAttachment(images, images[index]!);
  });
  const dialog = await screen.findByRole('dialog');
  return {
    press: (...keys: string[]) => keys.forEach((key) => fireEvent.keyDown(dialog, { key })),
    shown: () => [screen.getByRole('heading').textContent, screen.getByRole('status').textContent],
  };
}

it('pages through the images in a circle, and resets the zoom each time', async () => {
  const { press, shown } = await open(IMAGES, 1);
  press('+');
  expect(shown()).toEqual(['y/a.png', '2 / 3 · 135%']);
  // Two steps from 2 of 3 pass the end and arrive at 1.
  press('ArrowRight', 'ArrowRight');
  expect(shown()).toEqual(['x/a.png', '1 / 3']);
  press('ArrowLeft');
  expect(shown()).toEqual(['b.png', '3 / 3']);
  fireEvent.click(screen.getByLabelText('Show y/a.png'));
  expect(shown()).toEqual(['y/a.png', '2 / 3']);
  press('Escape');
  expect(useLightboxStore.getState().session).toBeNull();
});

it('limits the zoom, and lets the user drag only an enlarged image, but never out of view', async () => {
  const { press, shown } = await open(IMAGES.slice(2), 0);
  expect(screen.queryByLabelText(/^(Next image|Show )/)).toBeNull();
  const picture = screen.getByAltText('b.png');
  // Sizes are set by hand because the test has no real layout; the height is writable for the
  // later resize.
  Object.defineProperties(picture, { offsetWidth: { value: 200 }, offsetHeight: { value: 100, writable: true } });
  function drag(clientX: number, clientY: number) {
    fireEvent.pointerDown(picture, { clientX: 0, clientY: 0 });
    fireEvent.pointerMove(picture, { clientX, clientY });
    fireEvent.pointerUp(picture);
    // This move comes after the release and must have no effect.
    fireEvent.pointerMove(picture, { clientX: 7, clientY: 7 });
    return picture.style.transform;
  }
  const atRest = picture.style.transform;
  press('-');
  expect([drag(30, 30), shown()[1]]).toEqual([atRest, '']);
  press(...'+'.repeat(9));
  // At scale 6 a height of 100 becomes 600, which leaves (600 - 100) / 2 = 250 to each side.
  expect([drag(30, -9000), shown()[1]]).toEqual(['translate(30px, -250px) scale(6)', '600%']);
  Object.assign(picture, { offsetHeight: 40 });
  fireEvent.resize(window);
  // With a height of 40 the limit shrinks to (240 - 40) / 2 = 100, and the resize applies it
  // without a new drag.
  expect(picture.style.transform).toBe('translate(30px, -100px) scale(6)');
  // Six steps of 1.35 multiply to about 6.05, enough to get from 6 back to 1.
  press(...'-'.repeat(6));
  expect(picture.style.transform).toBe(atRest);
});
