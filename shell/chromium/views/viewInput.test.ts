// Checks the user's input in an embedded view with keys, clipboard and mouse, and the images of the view.
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { BODY_PATH } from '../../wire';
import { PLACE, startView, type ViewUnderTest } from '../testing/viewUnderTest';

const SITE = `<!doctype html><title>Site</title>
  <script>
    const heard = [];
    addEventListener('keypress', ({ key }) => heard.push(key));
  </script>
  <style>body { margin: 0; font: 16px/20px sans-serif } div { width: 80px; height: 40px; background: red }</style>
  <input id="person" onfocus="if (top !== window) top.postMessage('focused', '*')"
    oncut="if (top !== window) for (const end = Date.now() + 300; Date.now() < end; );">
  <input id="town">
  <button id="copy" onclick="navigator.clipboard.writeText('from the button')">Copy</button>
  <p id="words">several words <a href="/">and a link</a></p>
  <div id="box" draggable="true"></div> <div id="target"></div>
  <script>
    // A script sees its first, empty document.
    document.body.append(Object.assign(document.createElement('iframe'), {
      id: 'frame',
      srcdoc: "<body style='margin: 0'><input id='person'>",
    }));
    frames[0].document.title;
  </script>
  <p style="margin-top: 3000px">end</p>
  <script>
    target.ondragover = (event) => event.preventDefault();
    target.ondrop = () => heard.push('dropped');
  </script>`;

let test: ViewUnderTest;
let { page, view, isHidden, inside, at, click } = {} as ViewUnderTest;
const own = () => page.locator('#own').inputValue();
/** What the window shows at this point. */
const pixelsAt = async (x: number, y: number) =>
  (await page.screenshot({ clip: { x, y, width: 9, height: 9 } })).toString('base64');
/** Waits until the window shows the view's page as it is now. */
const untilShown = (clip = PLACE) =>
  expect.poll(async () => (await page.screenshot({ clip })).equals(Buffer.from(await view.capture()))).toBe(true);

beforeAll(async () => {
  test = await startView(SITE);
  ({ page, view, isHidden, inside, at, click } = test);
  await page.evaluate(`globalThis.seen = [];
    for (const type of ['keydown', 'keyup', 'input', 'paste']) addEventListener(type, () => seen.push(type), true)`);
});
afterAll(() => test.end());

beforeEach(async () => {
  await test.load();
  await page.locator('#own').fill('');
});

it('receives keys and text from input methods, which the surrounding page does not see', async () => {
  const onGesture = vi.fn();
  const onKey = vi.fn();
  view.on('gesture', onGesture);
  view.interceptKey({ key: 'r', ctrlOrCmd: true }, onKey);
  await page.evaluate('seen.length = 0');

  await click('#person');
  await page.keyboard.type('Ada Öst');
  await page.keyboard.press('Tab');
  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send('Input.imeSetComposition', { text: 'とう', selectionStart: 2, selectionEnd: 2 });
  await expect.poll(() => inside('town.value')).toBe('とう');
  await keyboard.send('Input.insertText', { text: '東京' });
  await expect.poll(() => inside('[person.value, town.value]')).toEqual(['Ada Öst', '東京']);
  await page.keyboard.press('Control+r');
  await expect.poll(() => onKey.mock.calls.length).toBe(1);
  expect(onGesture).toHaveBeenCalled();
  expect(await page.evaluate('seen')).toEqual([]);

  // When the user moves to a field of the window, the field in the view loses the focus.
  await page.locator('#own').focus();
  await expect.poll(() => inside('document.activeElement.id')).toBe('');
  await page.keyboard.type('outside');
  expect([await own(), await inside('town.value')]).toEqual(['outside', '東京']);
});

it('has the focus in place of the element under it while it is shown', async () => {
  view.hide();
  await expect.poll(isHidden).toBe(true);
  await page.locator('#under').focus();
  view.show();
  await expect.poll(() => page.evaluate('document.activeElement.dataset.view')).toBeDefined();
  await inside('person.focus()');
  await page.keyboard.type('Ada');
  await expect.poll(() => inside('person.value')).toBe('Ada');
  view.hide();
  await page.locator('#under:focus').waitFor();

  // The user has moved the focus elsewhere.
  await page.locator('#own').focus();
  view.show();
  await expect.poll(isHidden).toBe(false);
  await page.keyboard.type('Grace');
  expect(await own()).toBe('Grace');
});

it('shows no caret in a field that the page focuses while the user is elsewhere, but focuses it when they come', async () => {
  const focused = () => inside('document.activeElement.id');
  await page.locator('#own').focus();
  await inside(`document.body.append(Object.assign(document.createElement('input'), { id: 'auto', autofocus: true }));
    auto.onblur = () => heard.push('blurred')`);
  await expect.poll(() => inside('heard')).toEqual(['blurred']);
  expect(await focused()).toBe('');
  await page.locator('#under').focus();
  await expect.poll(focused).toBe('auto');
});

it('returns to the same field of a frame after the user has typed elsewhere', async () => {
  await click('#frame');
  await inside('frames[0].person.focus()');
  await page.keyboard.type('first');
  await expect.poll(() => inside('frames[0].person.value')).toBe('first');
  await page.locator('#own').focus();
  await expect.poll(() => inside('frames[0].document.activeElement.id')).toBe('');
  await page.keyboard.type('outside');
  await page.locator('#under').focus();
  await expect.poll(() => inside('frames[0].document.activeElement.id')).toBe('person');
  await page.keyboard.type(', then');
  await expect.poll(() => inside('frames[0].person.value')).toBe('first, then');
  expect(await own()).toBe('outside');
});

it('moves the focus back to the window with Shift+Tab in its first field, and releases keys that are still pressed', async () => {
  await click('#person');
  await inside(`addEventListener('keyup', ({ key }) => heard.push(key))`);
  await page.keyboard.down('ArrowLeft');
  await page.locator('#own').focus();
  await expect.poll(() => inside('heard')).toEqual(['ArrowLeft']);
  await page.keyboard.up('ArrowLeft');

  await click('#person');
  await page.keyboard.press('Shift+Tab');
  await page.locator('#own:focus').waitFor();
});

it('moves the focus back to the window with Tab in the last field of the last frame', async () => {
  await click('#frame');
  await inside(`frames[0].document.querySelector('input').focus()`);
  await page.keyboard.press('Tab');
  await expect.poll(() => page.evaluate('document.activeElement.dataset.view')).toBeUndefined();
});

it('keeps the focus after Tab while the page is still empty, until Shift+Tab', async () => {
  await inside('document.body.replaceChildren()');
  await page.locator('#under').focus();
  await page.keyboard.press('Tab');
  // The focus would leave the page within this time.
  await delay(300);
  await page.keyboard.type('secret');
  await expect.poll(() => inside(`heard.join('')`)).toBe('secret');
  await page.keyboard.press('Shift+Tab');
  await expect.poll(() => page.evaluate('document.activeElement.dataset.view')).toBeUndefined();
});

it("leaves the page's full screen with Escape, also in a frame within it", async () => {
  const inFullScreen = () => inside('document.fullscreenElement?.id');
  await inside('void (copy.onclick = () => frame.requestFullscreen())');
  for (const focused of ['copy', 'frame']) {
    await click('#copy');
    await expect.poll(inFullScreen).toBe('frame');
    await inside(`${focused}.focus()`);
    await page.keyboard.press('Escape');
    await expect.poll(inFullScreen).toBeUndefined();
  }
});

it('shares the clipboard with the window, but only after an action by the user', async () => {
  await page.locator('#own').fill('from outside');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+c');
  await click('#person');
  await page.keyboard.press('Control+v');
  await expect.poll(() => inside('person.value')).toBe('from outside');

  const copied = async () => {
    await page.locator('#own').fill('');
    await page.locator('#own').press('Control+v');
    return own();
  };
  await page.mouse.dblclick(...(await at('#words')));
  await page.keyboard.press('Control+c');
  await expect.poll(copied).toMatch(/^several ?$/);
  await inside(`navigator.clipboard.writeText('by itself')`);
  await click('#copy');
  await expect.poll(copied).toBe('from the button');

  // When a frame receives the focus, it is notified of earlier clipboard changes. They must not replace what the user
  // has copied since.
  await page.locator('#own').fill('copied since');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+c');
  await click('#frame');
  await page.keyboard.press('Control+v');
  await expect.poll(() => inside('frames[0].person.value')).toBe('copied since');
  expect(await copied()).toBe('copied since');

  // What the user has just cut can be pasted with the very next key.
  await inside(`person.value = 'moved'`);
  await click('#person');
  for (const key of ['Control+a', 'Control+x', 'Tab', 'Control+v']) await page.keyboard.press(key);
  await expect.poll(() => inside('town.value')).toBe('moved');
});

it('pastes the text that a slow frame of another site has just cut', async () => {
  await page.locator('#own').fill('before');
  for (const key of ['Control+a', 'Control+c']) await page.keyboard.press(key);
  await inside(`onmessage = ({ data }) => heard.push(data);
    frame.onload = () => heard.push('loaded');
    frame.removeAttribute('srcdoc');
    frame.src = 'http://localhost:' + location.port`);
  await expect.poll(() => inside('heard')).toEqual(['loaded']);
  // The browser may still send clicks to the page around a new frame.
  const focusFrame = () => click('#frame').then(() => inside('heard.at(-1)'));
  await expect.poll(focusFrame).toBe('focused');
  await page.keyboard.type('from the frame');
  for (const key of ['Control+a', 'Control+x']) await page.keyboard.press(key);
  await click('#town');
  await page.keyboard.press('Control+v');
  await expect.poll(() => inside('town.value')).toBe('from the frame');
});

it('discards the input that a page has not handled when the next page is loaded', async () => {
  await click('#person');
  void inside('for (;;);').catch(() => {});
  for (const key of ['Control+v', 'a']) await page.keyboard.press(key);
  await test.load();
  await page.keyboard.press('b');
  await expect.poll(() => inside('heard')).toEqual(['b']);
});

it('supports the mouse: scrolling, selecting beyond its edge, dragging, and the shape of the pointer', async () => {
  const [x, y] = await at('#words');
  await page.mouse.move(x - 7, y);
  await page.mouse.down();
  await page.mouse.move(x + 40, y, { steps: 3 });
  await page.mouse.move(PLACE.x + PLACE.width + 50, y, { steps: 3 });
  await page.mouse.up();
  await expect.poll(() => inside('String(getSelection())')).toBe('several words and a link');

  await page.mouse.move(...(await at('#box')));
  await page.mouse.down();
  await page.mouse.move(...(await at('#target')), { steps: 5 });
  await page.mouse.up();
  await expect.poll(() => inside('heard')).toEqual(['dropped']);

  const pointer = vi.spyOn(test.window.page as unknown as { sendOwn(name: string, value: unknown): void }, 'sendOwn');
  for (const [selector, cursor] of [
    ['a', 'pointer'],
    ['#words', 'text'],
    ['#target', 'default'],
  ] as const) {
    await page.mouse.move(...(await at(selector)));
    await expect.poll(() => pointer.mock.lastCall).toEqual(['view-cursor', { id: 1, cursor }]);
  }
  await page.mouse.wheel(0, 200);
  await expect.poll(() => inside('scrollY')).toBe(200);
});

it('shows its page with identical pixels, even after a resize', async () => {
  for (const size of [{ ...PLACE, width: 421, height: 333 }, PLACE]) {
    view.setBounds(size);
    await untilShown(size);
  }
});

it('shows the last of several sizes in quick succession, even if its page does not change', async () => {
  await untilShown();
  const red = await pixelsAt(...(await at('#box')));
  await inside(`document.body.style.overflow = 'hidden'; box.style.cssText = 'position: fixed; right: 0; bottom: 0'`);
  for (let gap = 12; gap <= 60; gap += 6) {
    // The browser only omits images if it has sent none for a while, and the sizes are a few frames apart.
    await delay(200);
    view.setBounds({ ...PLACE, width: 300 });
    await delay(gap);
    view.setBounds(PLACE);
    await expect.poll(() => pixelsAt(PLACE.x + PLACE.width - 9, PLACE.y + PLACE.height - 9)).toBe(red);
  }
});

it('shows the last of many changes, even if the window was too busy to show all of them', async () => {
  const place = await at('#box');
  const seen = () => pixelsAt(...place);
  await untilShown();
  const red = await seen();
  await inside(`box.style.background = 'blue'`);
  await expect.poll(seen).not.toBe(red);
  const busy = page.evaluate('for (const end = Date.now() + 500; Date.now() < end; );');
  await inside(`(function change(left) {
    box.style.background = left > 0 ? 'rgb(0, 0, ' + left * 10 + ')' : 'red';
    if (left > 0) requestAnimationFrame(() => change(left - 1));
  })(9)`);
  await busy;
  await expect.poll(seen).toBe(red);
});

it('is shown above elements that the page has added while it was hidden', async () => {
  view.hide();
  await expect.poll(isHidden).toBe(true);
  await page.evaluate(`document.querySelector('main').insertAdjacentHTML('beforeend',
    '<div id="screen" style="position: fixed; inset: 0"></div>')`);
  view.show();
  await expect.poll(isHidden).toBe(false);
  await click('#person');
  await page.keyboard.type('seen');
  await expect.poll(() => inside('person.value')).toBe('seen');
  await page.evaluate(`document.querySelector('#screen').remove()`);
});

// Must be the last test, because it closes the view.
it('can be closed while the window requests its images, without an error in the console', async () => {
  const asked = page.waitForRequest((request) => request.url().includes(BODY_PATH));
  await inside(`document.body.style.background = 'blue'`);
  const address = (await asked).url();
  view.destroy();
  const status = await page.evaluate((url) => fetch(url).then((response) => response.status), address);
  expect(status).toBe(200);
});
