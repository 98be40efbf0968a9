// Passes the user's input over the image of a view on to its page, and returns what the page copies.
import { setTimeout as delay } from 'node:timers/promises';
import { viewChannel, type Point, type ViewInput as Input } from '../../viewWire';
import type { Session } from '../connection';
import type { ChromiumPage } from '../page';
import type { InsidePort, RunInside } from './insidePort';
import type { ViewClipboard } from './viewClipboard';

/** After a click or key, the page may copy once within this time. It must not change the user's clipboard by itself. */
const MAY_COPY_MS = 5000;

const GESTURES: unknown[] = ['mousePressed', 'keyDown', 'rawKeyDown'];

/** If a script in a frame never ends, the rest of the page has to wait no longer than this. */
const untilDone = (work: Promise<unknown>) => Promise.race([work, delay(MAY_COPY_MS, undefined, { ref: false })]);

export class ViewInput {
  /** The last position of the mouse. */
  pointer: Point = { x: 0, y: 0 };
  /** If the page reacts late, it must not open anything while the user is already working elsewhere. */
  hasFocus = false;
  private session?: Session;
  /** Resolves when the next key or click may be sent. */
  private ready: Promise<unknown> = Promise.resolve();
  /** Replaced when a page is gone, so that the next page doesn't receive input that was meant for the previous one. */
  private waiting = {};
  /** Resolves when the page has handled all keys. */
  private handled: Promise<unknown> = Promise.resolve();
  /** The element that had the focus in the page when the view lost it. */
  private focusedElement?: string;
  private mayCopyUntil = 0;
  /** Resolves when everything that the page has copied has reached the window's clipboard. */
  private passing: Promise<unknown> = Promise.resolve();
  /** How often something has been copied to the window's clipboard. */
  private passedOn = 0;
  /** Set when the pointer enters the view for the first time. */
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
    inside.on('left', (direction) => this.page.moveFocus(direction));
    inside.on('copied', (_, run) => (this.passing = this.passing.then(() => this.passOn(run)).catch(() => {})));
  }

  end(): void {
    this.session = undefined;
    this.page.own.delete(viewChannel(this.id));
  }

  /** Runs one of the standard editing commands. */
  edit(command: string): void {
    this.allowCopying();
    // Only the window's page can read the window's clipboard; it then sends the content as a paste.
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
        // After these answers, everything that earlier keys have copied has been reported, even by frames in other
        // processes.
        await this.evaluate(session, '0');
        await untilDone(this.handled);
        await this.passing;
        // Otherwise, the page has copied something newer, which is already there.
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

  /**
   * Doesn't wait for the answer, which arrives only when the page has handled the event. The browser keeps the order.
   */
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
      this.waiting = {};
      throw error;
    }
  }

  /** In its own browser, the page always has the focus. So its active element is blurred instead. */
  private async focus(session: Session, focused: boolean): Promise<void> {
    if (!focused) {
      const expression = '(() => { const field = document.activeElement; field?.blur(); return field; })()';
      this.focusedElement = ((await this.evaluate(session, expression)) as { objectId?: string }).objectId;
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
    // The message is sent at the start of the copy event, which has ended when the page answers.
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
