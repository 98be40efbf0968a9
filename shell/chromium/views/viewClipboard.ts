// Accesses the clipboard of the views' browser, which is separate from the desktop's. A blank page reads and writes it
// with the standard editing commands, because these need no permission.
import type { Clip } from '../../viewWire';
import type { Session } from '../connection';
import type { OpenViewBrowser, ViewBrowser } from './viewBrowser';

/**
 * Marks clipboard content that the shell has written or already read, so that it isn't read a second time. A document
 * can report the same change again when it receives the focus.
 */
const KNOWN = 'application/x-vexel-known';

const PREPARE = `
  var clip = {};
  document.body.append(document.createElement('textarea'));
  document.querySelector('textarea').focus();
  addEventListener('copy', (event) => {
    event.preventDefault();
    for (const type in clip) event.clipboardData.setData(type, clip[type]);
    event.clipboardData.setData('${KNOWN}', 'true');
  });
  addEventListener('paste', (event) => {
    event.preventDefault();
    clip = {};
    if (event.clipboardData.types.includes('${KNOWN}')) return;
    for (const type of ['text/plain', 'text/html']) {
      const text = event.clipboardData.getData(type);
      if (text) clip[type] = text;
    }
  });
`;

export class ViewClipboard {
  private opened?: { by: OpenViewBrowser; page: Promise<Session> };
  /** Serialises the operations, because each takes several steps. */
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly browser: ViewBrowser) {}

  /** Opens the page in advance, so that copied content is available immediately. */
  prepare(): Promise<void> {
    return this.use(async () => {}).catch(() => {});
  }

  write(clip: Clip): Promise<void> {
    return this.use(async (page) => {
      await page.send('Runtime.evaluate', { expression: `void (clip = ${JSON.stringify(clip)})` });
      await put(page);
    });
  }

  /** Returns what a page has copied since the last call. */
  readCopied(): Promise<Clip | undefined> {
    return this.use(async (page) => {
      await edit(page, 'paste');
      const { result } = await page.send('Runtime.evaluate', { expression: 'clip', returnByValue: true });
      const clip = (result as { value: Clip }).value;
      if (Object.keys(clip).length === 0) return undefined;
      await put(page);
      return clip;
    });
  }

  private use<T>(work: (page: Session) => Promise<T>): Promise<T> {
    const done = this.last.then(async () => work(await this.open()));
    this.last = done.catch(() => {});
    return done;
  }

  private async open(): Promise<Session> {
    const by = await this.browser.open();
    if (this.opened?.by !== by) this.opened = { by, page: openPage(by, () => (this.opened = undefined)) };
    return this.opened.page;
  }
}

async function edit(page: Session, command: 'copy' | 'paste'): Promise<void> {
  await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
}

/**
 * Copies the page's `clip` to the clipboard. The browser writes the clipboard asynchronously. A paste in this page
 * waits until that is done, but another page would find nothing. So paste here once before another page does.
 */
async function put(page: Session): Promise<void> {
  await edit(page, 'copy');
  await edit(page, 'paste');
}

async function openPage({ browser }: OpenViewBrowser, onCrashed: () => void): Promise<Session> {
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', newWindow: true });
  const page = await browser.attach(String(targetId));
  page.on('Inspector.targetCrashed', () => {
    onCrashed();
    // Closing the page makes pending commands fail. Otherwise, the user's next keys would wait forever for a paste.
    browser.tell('Target.closeTarget', { targetId });
  });
  await page.send('Runtime.evaluate', { expression: PREPARE });
  return page;
}
