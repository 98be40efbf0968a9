// Lets the shell's tests act as the user of an embedded view: the tests send input to the window, and read the result
// from the view's page.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { View } from '../../contract';
import { servePages } from './servePages';
import { type ShellUnderTest, startShell } from './shellUnderTest';

export const PLACE = { x: 100, y: 50, width: 600, height: 400 };

export interface ViewUnderTest extends ShellUnderTest {
  view: View;
  /** The window's own page, which contains the field `#own`, and `#under` for the focus of a hidden view. */
  page: Page;
  /** Whether the window hides the view. It learns a moment later that it has to. */
  isHidden(): Promise<boolean>;
  /** Loads the site again. */
  load(): Promise<void>;
  /** Evaluates an expression in the view's page. */
  inside<T>(expression: string): Promise<T>;
  /** Returns a point inside an element of the view, in the coordinates of the window. */
  at(selector: string): Promise<[number, number]>;
  click(selector: string, button?: 'left' | 'right'): Promise<void>;
}

/** `site` is the response to every request. */
export async function startView(site: string, env: Record<string, string> = {}): Promise<ViewUnderTest> {
  const server = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(site));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const test = await startShell(env);
  const under = '<p id="under" tabindex="-1" data-takes-text="view">Loading</p>';
  servePages(test.shell, { 'index.html': `<!doctype html><main><textarea id="own"></textarea>${under}</main>` });
  await test.window.page.load('vexel://app/index.html');
  const browser = await test.attach();
  const page = browser.contexts()[0]!.pages()[0]!;
  await page.locator('#own').waitFor();
  const view = test.shell.views.create(test.window);
  view.setBounds(PLACE);
  view.show();

  async function inside<T>(expression: string): Promise<T> {
    const session = await (view as unknown as { page: Promise<{ send(method: string, params: object): unknown }> })
      .page;
    const { result } = (await session.send('Runtime.evaluate', { expression, returnByValue: true })) as {
      result: { value: T };
    };
    return result.value;
  }
  async function at(selector: string): Promise<[number, number]> {
    const find = `(({ x, y }) => [x, y])(document.querySelector('${selector}').getBoundingClientRect())`;
    const [x, y] = await inside<[number, number]>(find);
    return [PLACE.x + x + 8, PLACE.y + y + 8];
  }

  return {
    ...test,
    view,
    page,
    isHidden: () => page.evaluate(`document.querySelector('[data-view]').hidden`),
    inside,
    at,
    click: async (selector, button) => page.mouse.click(...(await at(selector)), { button }),
    load: async () => {
      view.load(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
      // The previous page has also finished loading. The variable `used` marks it, so that it isn't mistaken for the
      // new one.
      await expect.poll(() => inside('document.readyState + typeof used')).toBe('completeundefined');
      await inside('globalThis.used = true');
    },
    end: async () => {
      await browser.close();
      await test.end();
      server.close();
    },
  };
}
