// Hands what the user does over a view's picture to its page, and brings back what the page copies.
import { setTimeout as delay } from 'node:timers/promises';
import { viewChannel, type Point, type ViewInput as Input } from '../../viewWire';
import type { Session } from '../connection';
import type { ChromiumPage } from '../page';
import type { InsidePort, RunInside } from './insidePort';
import type { ViewClipboard } from './viewClipboard';

/** For so long after a click or key the page may copy, once: it must not take the user's clipboard by itself. */
const MAY_COPY_MS = 5000;

const GESTURES: unknown[] = ['mousePressed', 'keyDown', 'rawKeyDown'];

/** A frame whose script never ends keeps the rest of its page waiting no longer than that. */
const untilDone = (work: Promise<unknown>) => Promise.race([work, delay(MAY_COPY_MS, undefined, { ref: false })]);

export class ViewInput {
  /** Where the mouse was last. */
  pointer: Point = { x: 0, y: 0 };
  /** A page that answers late must not open something under the hands of a user who has gone on elsewhere. */
  hasFocus = false;
  private session?: Session;
  /** What must have happened before the next key or click may arrive. */
  private ready: Promise<unknown> = Promise.resolve();
  /** Changes with the page that was to take what waits: the next page gets nothing that the user did to that one. */
  private waiting = {};
  /** Settles when the page has handled all keys. */
  private handled: Promise<unknown> = Promise.resolve();
  /** The element that had the page's focus when the view lost the window's. */
  private focusedElement?: string;
  private mayCopyUntil = 0;
  /** What the page has copied, on its way to the window's clipboard. */
  private passing: Promise<unknown> = Promise.resolve();
  /** So often something has arrived there. */
  private passedOn = 0;
  /** Begins when the pointer first comes over the view. */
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

  /** One of the standard editing commands. */
  edit(command: string): void {
    this.allowCopying();
    // The window's clipboard opens to the window's page alone, which then hands over what it holds.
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
        // With the answers, what the keys before it have copied has been told, also by a frame with a process of its own.
        await this.evaluate(session, '0');
        await untilDone(this.handled);
        await this.passing;
        // Otherwise the page has copied something newer, which is there already.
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

  /** Without a wait for the answer: it comes when the page has handled the event, and the browser keeps their order. */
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

  /** Fails when the page goes before it has answered, as one whose script never ends. */
  private async evaluate(session: Session, expression: string): Promise<unknown> {
    try {
      return (await session.send('Runtime.evaluate', { expression })).result;
    } catch (error) {
      this.waiting = {};
      throw error;
    }
  }

  /** To its own browser the page always has the focus, so the field in it loses it in the page's stead. */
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
    // It was told at the beginning, and is over when the page answers.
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
