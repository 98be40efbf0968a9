// Checks how the page of an embedded view interacts with the user: fields, questions, files and menus.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { ContextMenuRequest, MenuRole } from '../../contract';
import { PLACE, startView, type ViewUnderTest } from '../testing/viewUnderTest';

const SITE = `<!doctype html><title>Site</title>
  <select id="fruit"><option>Apple<optgroup label="More"><option disabled>Pear<option>Plum</optgroup></select>
  <input id="day" type="date" value="2026-03-04"> <input id="files" type="file" multiple accept=".txt">
  <iframe id="frame" style="border: 0" srcdoc="<body style='margin: 0'><select><option>One<option>Two</select>"></iframe>
  <p><input id="person" value="Ada"> <a id="link" href="/there">there</a> <b id="kept">no menu here</b></p>
  <script>
    const heard = [];
    for (const type of ['input', 'change', 'keydown']) addEventListener(type, ({ target }) => heard.push(type + ' ' + target.id));
    kept.oncontextmenu = () => false;
    const ask = (how, ...words) => void setTimeout(() => heard.push(String(window[how](...words))));
  </script>`;

const dir = mkdtempSync(join(tmpdir(), 'view-questions-'));
const answers = join(dir, 'answers.json');
let test: ViewUnderTest;
let { page, view, isHidden, inside, click } = {} as ViewUnderTest;

/**
 * Returns the number of elements that the window shows over the view: a dialog, or the copy of a field with its pop-up.
 */
const shown = () => page.evaluate(`document.querySelector('[data-view]').childElementCount`);
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

beforeAll(async () => {
  test = await startView(SITE, { VEXEL_TEST_DIALOGS: answers });
  ({ page, view, isHidden, inside, click } = test);
});
afterAll(async () => {
  await test.end();
  rmSync(dir, { recursive: true });
});
beforeEach(() => test.load());

it('shows the pop-ups of fields in the window, and applies the choice', async () => {
  await click('#fruit');
  await expect.poll(shown).toBe(1);
  await inside(`fruit.prepend(new Option('Came meanwhile'))`);
  // The arrow key skips the disabled option.
  await press('ArrowDown', 'Enter');
  await expect.poll(() => inside('[fruit.value, ...heard]')).toEqual(['Plum', 'input fruit', 'change fruit']);

  await click('#day');
  await press('Alt+ArrowDown');
  await expect.poll(shown).toBe(1);
  await press('ArrowRight', 'Enter');
  await expect.poll(() => inside('day.value')).toBe('2026-03-05');

  await click('#frame');
  await expect.poll(shown).toBe(1);
  await press('ArrowDown', 'Enter');
  await expect.poll(() => inside(`frames[0].document.querySelector('select').value`)).toBe('Two');
});

it('shows the questions of the page over the view only', async () => {
  const heard = () => inside('heard.at(-1)');
  for (const [call, keys, answer] of [
    [`ask('alert', 'Done')`, ['Enter'], 'undefined'],
    [`ask('confirm', 'Sure?')`, ['Enter'], 'true'],
    [`ask('confirm', 'Sure?')`, ['Escape'], 'false'],
    [`ask('prompt', 'Who?', 'Ada')`, ['Escape'], 'null'],
  ] as const) {
    await inside(call);
    await expect.poll(shown).toBe(1);
    await press(...keys);
    await expect.poll(heard).toBe(answer);
  }

  // The typed text is still there when the view is shown again, and the rest of the window can be used in the meantime.
  await inside(`ask('prompt', 'Who?', 'Ada')`);
  await expect.poll(shown).toBe(1);
  await page.keyboard.type('Grace');
  view.hide();
  await expect.poll(isHidden).toBe(true);
  await page.locator('#own').fill('outside');
  view.show();
  await expect.poll(isHidden).toBe(false);
  // A dialog that appears while the user is typing elsewhere doesn't receive the focus.
  await page.mouse.click(PLACE.x + PLACE.width / 2, PLACE.y + PLACE.height / 2);
  await press('Enter');
  await expect.poll(heard).toBe('Grace');

  await inside(`ask('alert', 'Never answered')`);
  await expect.poll(shown).toBe(1);
  await test.load();
  await expect.poll(shown).toBe(0);
});

it('shows the question of a page that is already reloading', async () => {
  await inside(`kept.onclick = () => { location.reload(); alert('Saved'); }`);
  await click('#kept');
  await expect.poll(shown).toBe(1);
  await press('Enter');
  await expect.poll(() => inside('typeof used')).toBe('undefined');
  // Otherwise, the next test could mistake this page for its own.
  await inside('globalThis.used = true');
});

it('lets the user stop a page that asks endlessly', async () => {
  const reported = vi.spyOn(test.window.page as unknown as { sendOwn(name: string, value: unknown): void }, 'sendOwn');
  const dialogs = () =>
    reported.mock.calls.filter(([name, value]) => name === 'view-dialog' && (value as { dialog?: unknown }).dialog);
  await inside(`void setTimeout(() => { for (let at = 0; at < 6; at += 1) alert(at); heard.push('end'); })`);
  for (const count of [1, 2, 3]) {
    await expect.poll(() => dialogs().length).toBe(count);
    await expect.poll(shown).toBe(1);
    // The third dialog has a button that stops further ones.
    await press(...(count === 3 ? ['Shift+Tab'] : []), 'Enter');
  }
  await expect.poll(() => inside('heard.at(-1)')).toBe('end');
  expect(dialogs()).toHaveLength(3);
});

it("fills a file field with the desktop's file dialog", async () => {
  const files = ['a.txt', 'b.txt'].map((name) => join(dir, name));
  for (const file of files) writeFileSync(file, 'text');
  writeFileSync(answers, JSON.stringify([files]));
  await click('#files');
  await expect.poll(() => inside('Array.from(files.files, ({ name }) => name)')).toEqual(['a.txt', 'b.txt']);
  expect(JSON.parse(readFileSync(`${answers}.log`, 'utf8'))).toMatchObject({
    multiple: true,
    filters: [{ extensions: ['txt'] }],
  });
});

it('reports context menus that the page does not handle, and applies their commands to the view', async () => {
  const requests: ContextMenuRequest[] = [];
  view.on('context-menu', (request) => requests.push(request));
  await click('#kept', 'right');
  await click('#link', 'right');
  const [x, y] = (await test.at('#link')).map(Math.floor) as [number, number];
  await expect.poll(() => requests).toMatchObject([{ x, y, linkUrl: `${view.getUrl()}there`, isEditable: false }]);

  await click('#person', 'right');
  await expect.poll(() => requests.length).toBe(2);
  const choose = async (role: MenuRole) => {
    const onChosen = vi.fn();
    test.shell.menus.popup(test.window, [{ role, click: onChosen }], { x, y }, view);
    await expect.poll(() => page.evaluate('document.documentElement.childElementCount')).toBe(3);
    await press('ArrowDown', 'Enter');
    // The next menu would replace this one, and a choice that arrives after that is ignored.
    await expect.poll(() => onChosen).toHaveBeenCalled();
  };
  for (const role of ['selectAll', 'cut'] as const) await choose(role);
  await expect.poll(() => inside('person.value')).toBe('');
  await choose('paste');
  await expect.poll(() => inside('person.value')).toBe('Ada');
});

it('opens nothing if the page reacts late and the user has moved on', async () => {
  await inside(`fruit.onmousedown = () => {
    for (const end = performance.now() + 500; performance.now() < end; );
    heard.push('late');
  }`);
  await click('#fruit');
  await page.locator('#own').focus();
  await expect.poll(() => inside('heard')).toEqual(['late']);
  await expect.poll(() => inside(`fruit.matches(':open')`)).toBe(false);
  expect(await shown()).toBe(0);
});

it('lacks the features that would ask the user in a dialog of the invisible browser', async () => {
  const names = ['PaymentRequest', 'IdentityCredential', 'DigitalCredential'];
  expect(await inside(`${JSON.stringify(names)}.filter((name) => name in window)`)).toEqual([]);
  expect(await inside(`'getDisplayMedia' in navigator.mediaDevices`)).toBe(false);
});
