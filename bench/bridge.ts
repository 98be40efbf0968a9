// Measures the bridge between the main process and the page: many small events, and one large reply.
import { servePages } from '@/shell/chromium/testing/servePages';
import { startShell } from '@/shell/chromium/testing/shellUnderTest';
import { bestOf, type Measurement, timed } from './measurement';

const EVENTS = 100_000;
/** Individual calls are slow, so a smaller number is measured. */
const CALLS = EVENTS / 10;
/**
 * The repeated line has 33 characters, and `repeat` drops the fraction, so the text has 635,500
 * lines or 20,971,500 characters.
 */
const REPLY_BYTES = 20 * 1024 * 1024;

const PAGE = '<!doctype html><title>Bench</title><p>text';

export async function benchBridge(): Promise<Measurement[]> {
  const { shell, window, end } = await startShell();
  try {
    const reply = { text: 'All work is done in small steps.\n'.repeat(REPLY_BYTES / 33) };
    servePages(shell, { 'index.html': PAGE, 'reply.json': JSON.stringify(reply) });
    shell.channels.handle('reply', () => reply);
    await window.page.load('vexel://app/index.html');

    // The token carries the index, so the page can check the order.
    const event = (index: number) => ({
      type: 'streamToken',
      sessionId: 'bench',
      messageId: 'reply',
      token: `${index} `,
    });
    // `void` lets the first call return once the page has subscribed, without waiting for the
    // events. If event 6 arrives when 5 is expected, `received` rejects and the benchmark fails.
    // `leave()` ends the subscription, so that it doesn't also count the events of the next run.
    const pushed = async () => {
      await window.page.evaluate(`void (globalThis.received = new Promise((resolve, reject) => {
        let next = 0;
        const leave = bridge.subscribe('event', ({ token }) => {
          if (token !== next + ' ') reject(new Error('expected event ' + next + ', got ' + token));
          next += 1;
          if (next === ${EVENTS}) resolve(leave());
        });
      }))`);
      for (let index = 0; index < EVENTS; index++) window.page.send('event', event(index));
      await window.page.evaluate('received');
    };
    // The calls are all started before any is awaited. `take` does nothing, so the time is that of
    // the calls themselves.
    const called = async () => {
      await window.page.evaluate('globalThis.take = () => {}');
      const calls = Array.from({ length: CALLS }, (_, index) =>
        window.page.evaluate(`take(${JSON.stringify(event(index))})`),
      );
      await Promise.all(calls);
    };
    // The baseline makes 10,000 calls, so its time is multiplied by 10 to compare with 100,000
    // events.
    const events = await bestOf(
      3,
      () => timed(pushed),
      async () => (await timed(called)) * (EVENTS / CALLS),
    );

    // Only the length returns from the page, so the large text crosses once.
    const ask = (script: string) =>
      timed(async () => {
        if ((await window.page.evaluate(script)) !== reply.text.length) throw new Error('The reply came back changed.');
      });
    const replies = await bestOf(
      3,
      () => ask(`bridge.invoke('reply').then(({ text }) => text.length)`),
      () => ask(`fetch('/reply.json').then((response) => response.json()).then(({ text }) => text.length)`),
    );
    // Events per millisecond are thousands per second: 500 ms gives 200, shown as "200,000 per
    // second".
    return [
      {
        name: '100,000 pushed events, in order',
        unit: 'ms',
        ...events,
        note: `${Math.round(EVENTS / events.value)},000 per second; baseline: one call each`,
      },
      { name: 'a reply of 20 MB', unit: 'ms', ...replies, note: 'baseline: fetched as a file' },
    ];
  } finally {
    await end();
  }
}
