// Hands a view's pictures to the window's page, which asks for one after the other. So they take half the time of a
// message, hold up none, and a busy page gets the newest alone.
import { randomUUID } from 'node:crypto';
import type { Size, Unsubscribe } from '../../contract';
import type { PictureHead } from '../../viewWire';
import { BODY_PATH, joinBody } from '../../wire';
import type { ChromiumPage } from '../page';

const QUESTIONS_ARRIVE_WITHIN_MS = 60_000;

export class ViewPictures {
  /** Known to the window's page alone. */
  readonly path = BODY_PATH + randomUUID();
  private count = 0;
  /** Nobody has asked for it yet. */
  private newest?: Uint8Array;
  private asked: ((picture: Uint8Array) => void)[] = [];
  private readonly stopWatching: Unsubscribe;

  constructor(private readonly page: ChromiumPage) {
    page.pictures.set(this.path, () => this.next());
    // A page that has gone would take a picture with it.
    this.stopWatching = page.on('navigated', () => (this.asked = []));
  }

  /** `size` is that of the view, in pixels of the desktop. */
  add(size: Size, data: Uint8Array): void {
    const head: PictureHead = { ...size, number: ++this.count };
    const picture = joinBody(Buffer.from(JSON.stringify(head)), [data]);
    const hand = this.asked.shift();
    if (hand) hand(picture);
    else this.newest = picture;
  }

  end(): void {
    this.stopWatching();
    // Nothing, which ends the page's questions. A refusal would stand in its console as an error.
    const nothing = new Uint8Array();
    for (const hand of this.asked) hand(nothing);
    // A question may still be on its way.
    const { pictures } = this.page;
    pictures.set(this.path, () => Promise.resolve(nothing));
    setTimeout(() => pictures.delete(this.path), QUESTIONS_ARRIVE_WITHIN_MS).unref();
  }

  private next(): Promise<Uint8Array> {
    const { newest } = this;
    this.newest = undefined;
    return newest ? Promise.resolve(newest) : new Promise((resolve) => this.asked.push(resolve));
  }
}
