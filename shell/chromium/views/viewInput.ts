// Sends the user's input in the image of a view to the view's page, and passes on what the page copies to the window's
// clipboard.
import { setTimeout as delay } from 'node:timers/promises';
import { viewChannel, type Point, type ViewInput as Input } from '../../viewWire';
import type { Session } from '../connection';
import type { ChromiumPage } from '../page';
import type { InsidePort, RunInside } from './insidePort';
import type { ViewClipboard } from './viewClipboard';

/**
 * A page must not change the user's clipboard by itself. It may copy only once after each click or key, within this
 * time.
 */
const MAY_COPY_MS = 5000;

const GESTURES: unknown[] = ['mousePressed', 'keyDown', 'rawKeyDown'];

/** A frame that loses the focus forgets its field. So only the field is blurred, and nothing in frames of other sites. */
const LEAVE_FIELD = `(() => {
  let field = document.activeElement;
  while (field?.contentDocument) field = field.contentDocument.activeElement;
  if (field?.contentWindow) return;
  field?.blur();
  return field;
})()`;

/** Waits for the work, but not forever, because a script in one of the page's frames may never end. */
const untilDone = (work: Promise<unknown>) => Promise.race([work, delay(MAY_COPY_MS, undefined, { ref: false })]);

export class ViewInput {
  /** The last position of the mouse. */
  pointer: Point = { x: 0, y: 0 };
  /**
   * Whether the user is working in the view. If not, the page must not open a menu, pop-up or file dialog, even as a
   * late reaction to a click.
   */
  hasFocus = false;
  private session?: Session;
  /** Resolves when the next key or click may be sent. */
  private ready: Promise<unknown> = Promise.resolve();
  /**
   * Identifies the input that is waiting for the page. Replaced when the page is gone, so that the next page doesn't
   * receive input that was meant for the previous one.
   */
  private waiting = {};
  /** Resolves when the page has handled all keys. */
  private handled: Promise<unknown> = Promise.resolve();
  /** The element that had the focus in the page when the view lost it. */
  private focusedElement?: string;
  private mayCopyUntil = 0;
  /** Resolves when everything that the page has copied has reached the window's clipboard. */
  private passing: Promise<unknown> = Promise.resolve();
  /** How many times the page has copied something to the window's clipboard. */
  private passedOn = 0;
  /** Set with the first input in the view. */
  private prepared?: Promise<void>;

  constructor(
    private readonly id: number,
    private readonly page: ChromiumPage,
    private readonly clipboard: ViewClipboard,
    private readonly onGesture: () => void,
  ) {
    page.own.set(viewChannel(id), (input: Input) => this.take(input));
  }

  connect(session: Session, inside: InsidePort): void {
    this.session = session;
    this.focusedElement = undefined;
    inside.on('cursor', (cursor) => this.page.sendOwn('view-cursor', { id: this.id, cursor }));
    // Otherwise, the page would show a caret although the user's text goes elsewhere.
    inside.on('focused', () => this.wait(async (page) => this.hasFocus || this.focus(page, false)));
    inside.on('left', (direction) => this.page.moveFocus(direction));
    inside.on('leftFrame', async (direction) => {
      const answer = await session.send('Runtime.evaluate', { expression: 'document.hasFocus()' }).catch(() => {});
      if ((answer?.result as { value?: unknown } | undefined)?.value === false) this.page.moveFocus(direction);
    });
    inside.on('escaped', () =>
      session.tell('Runtime.evaluate', { expression: 'document.fullscreenElement && void document.exitFullscreen()' }),
    );
    inside.on('copied', (_, run) => (this.passing = this.passing.then(() => this.passOn(run)).catch(() => {})));
  }

  end(): void {
    this.session = undefined;
    this.page.own.delete(viewChannel(this.id));
  }

  /** Call this when the page is gone. */
  discardWaiting(): void {
    this.waiting = {};
  }

  /** Runs one of the standard editing commands. */
  edit(command: string): void {
    this.allowCopying();
    // Paste in the window's page first, because only that page can read the window's clipboard. It then sends the
    // content here.
    if (command === 'paste') this.page.edit(command);
    else this.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  private take(input: Input): void {
    this.prepared ??= this.clipboard.prepare();
    if (input.type === 'mouse') this.pointer = { x: input.event.x, y: input.event.y };
    if (input.type === 'mouse' || input.type === 'key') {
      this.send(input.type === 'mouse' ? 'Input.dispatchMouseEvent' : 'Input.dispatchKeyEvent', input.event);
      if (GESTURES.includes(input.event.type)) this.gesture();
    } else if (input.type === 'paste') {
      const { passedOn } = this;
      this.wait(async (session) => {
        // Wait until the page has reported everything that earlier keys have copied, even in frames in other processes.
        await this.evaluate(session, '0');
        await untilDone(this.handled);
        await this.passing;
        // If the page has copied something since the user's paste, that is newer and already in the clipboard.
        if (this.passedOn === passedOn) await this.clipboard.write(input.clip);
      });
      this.send('Input.dispatchKeyEvent', input.event ?? { type: 'rawKeyDown', commands: ['paste'] });
      this.gesture();
    } else if (input.type === 'focus') {
      this.hasFocus = input.focused;
      this.wait((session) => this.focus(session, input.focused));
    } else if (input.type === 'insert') this.send('Input.insertText', { text: input.text });
    else {
      const end = input.text.length;
      this.send('Input.imeSetComposition', { text: input.text, selectionStart: end, selectionEnd: end });
    }
  }

  private gesture(): void {
    this.allowCopying();
    this.onGesture();
  }

  private allowCopying(): void {
    this.mayCopyUntil = performance.now() + MAY_COPY_MS;
  }

  /** Doesn't wait for the page to handle the event, because the browser keeps the events in order. */
  private send(method: string, params: Record<string, unknown>): void {
    const { waiting } = this;
    void this.ready.then(() => {
      if (waiting !== this.waiting) return;
      const { handled } = this;
      const answer = this.session?.send(method, params).catch(() => {});
      if (method === 'Input.dispatchKeyEvent') this.handled = Promise.resolve(answer).then(() => handled);
    });
  }

  private wait(work: (session: Session) => Promise<unknown>): void {
    this.ready = this.ready.then(() => this.session && work(this.session)).catch(() => {});
  }

  /** Fails if the page is closed before it has answered, e.g. because its script never ends. */
  private async evaluate(session: Session, expression: string): Promise<unknown> {
    try {
      return (await session.send('Runtime.evaluate', { expression })).result;
    } catch (error) {
      this.discardWaiting();
      throw error;
    }
  }

  /**
   * The page itself always has the focus in its own browser. So when the view loses the focus, the page's active
   * element is blurred, and it is focused again later.
   */
  private async focus(session: Session, focused: boolean): Promise<void> {
    if (!focused) {
      this.focusedElement = ((await this.evaluate(session, LEAVE_FIELD)) as { objectId?: string }).objectId;
    } else if (this.focusedElement) {
      const objectId = this.focusedElement;
      this.focusedElement = undefined;
      const code = 'function () { this.focus({ preventScroll: true }); }';
      await session.send('Runtime.callFunctionOn', { objectId, functionDeclaration: code });
      session.tell('Runtime.releaseObject', { objectId });
    }
  }

  private async passOn(run: RunInside): Promise<void> {
    const until = this.mayCopyUntil;
    if (performance.now() > until) return;
    this.mayCopyUntil = 0;
    // The page sent its message at the start of the copy event. When it answers this command, the event has ended.
    await untilDone(run('0'));
    const clip = await this.clipboard.readCopied();
    if (!clip) {
      this.mayCopyUntil = until;
      return;
    }
    await this.page.copy(clip);
    this.passedOn += 1;
  }
}
