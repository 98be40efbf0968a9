// Provides the images of a view. The window's page fetches them one after the other. This takes half as long as sending
// them in messages, doesn't delay other messages, and lets a busy page skip to the newest image.
import { randomUUID } from 'node:crypto';
import type { Size, Unsubscribe } from '../../contract';
import type { PictureHead } from '../../viewWire';
import { BODY_PATH, joinBody } from '../../wire';
import type { ChromiumPage } from '../page';

const QUESTIONS_ARRIVE_WITHIN_MS = 60_000;

export class ViewPictures {
  /** The path under which the window's page fetches the images. It is random, so that no other page can guess it. */
  readonly path = BODY_PATH + randomUUID();
  private count = 0;
  /** The newest image that has not been fetched yet. */
  private newest?: Uint8Array;
  private asked: ((picture: Uint8Array) => void)[] = [];
  private readonly stopWatching: Unsubscribe;

  constructor(private readonly page: ChromiumPage) {
    page.pictures.set(this.path, () => this.next());
    // Forget the requests of the previous page, because an image sent to it would be lost.
    this.stopWatching = page.on('navigated', () => (this.asked = []));
  }

  /** `size` is the size of the view in screen pixels. */
  add(size: Size, data: Uint8Array): void {
    const head: PictureHead = { ...size, number: ++this.count };
    const picture = joinBody(Buffer.from(JSON.stringify(head)), [data]);
    const hand = this.asked.shift();
    if (hand) hand(picture);
    else this.newest = picture;
  }

  end(): void {
    this.stopWatching();
    // An empty body ends the page's requests. An error status would appear in the page's console.
    const nothing = new Uint8Array();
    for (const hand of this.asked) hand(nothing);
    // Another request may still be on its way.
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
