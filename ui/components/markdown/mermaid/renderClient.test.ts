// The page's side of drawing diagrams. The test loads the frames and answers for them.
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  MAX_MERMAID_SVG_CHARS,
  MERMAID_RENDER_TIMEOUT_MS,
  RENDER_RESULT_TYPE,
  RENDER_TIMED_OUT_REASON,
  SVG_TOO_LARGE_REASON,
} from './limits';
import type { MermaidRenderRequest, MermaidTheme } from './protocol';

/**
 * Plays the part of the frames for renderMermaid, on a fake clock. Each element the client creates
 * is a div with a contentWindow that records the requests posted to it. A test calls draw, then
 * load to fire the newest frame's load event, then answer to send a result back as a message
 * event. Ids count up from 0 in the order of the requests, also across frames, which is how the
 * tests know what to answer.
 */
type Frame = HTMLElement & { contentWindow: object; requests: MermaidRenderRequest[] };

let frames: Frame[];
/** Resolves with the SVG or with the message of the error. */
let draw: (source: string, theme?: MermaidTheme) => Promise<string>;

beforeEach(async () => {
  // The client is imported anew for each test, so it starts with an empty cache, no frame and ids
  // from 0.
  vi.resetModules();
  const { renderMermaid } = await import('./renderClient');
  // Turning a rejection into its message lets one list compare pictures and failures, and keeps
  // draws that nobody awaits from causing unhandled rejections.
  draw = (source, theme = 'light') => renderMermaid(source, theme).catch((error: Error) => error.message);
  vi.useFakeTimers();
  frames = [];
  // The original has to be taken before the spy is installed, or creating the div would call the
  // spy again without end.
  const create = document.createElement.bind(document);
  vi.spyOn(document, 'createElement').mockImplementation(() => {
    const requests: MermaidRenderRequest[] = [];
    const contentWindow = { postMessage: (request: MermaidRenderRequest) => requests.push(request) };
    frames.push(Object.assign(create('div'), { contentWindow, requests }));
    return frames.at(-1)!;
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Even with 0 ms this lets pending promise callbacks run.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const sources = (frame: Frame) => frame.requests.map(({ source }) => source);

async function load(): Promise<Frame> {
  frames.at(-1)!.dispatchEvent(new Event('load'));
  await pass();
  return frames.at(-1)!;
}

function answer({ contentWindow }: { contentWindow: object }, id: number, result: object): void {
  const data = { type: RENDER_RESULT_TYPE, id, ...result };
  window.dispatchEvent(new MessageEvent('message', { data, source: contentWindow as Window }));
}

it('requests each source and theme once, again after an error, and accepts answers only from its frame', async () => {
  // These five draws need four requests, because the second is the same as the first: 0 and 1 are
  // "good" in light and dark, 2 is "bad" and 3 is "large".
  const all = () => [draw('good'), draw('good'), draw('good', 'dark'), draw('bad'), draw('large')];
  const results = Promise.all(all());
  const frame = await load();
  // The id is right but the sending window is not. If this were accepted, the first result would
  // be "forged".
  answer({ contentWindow: window }, 0, { svg: 'forged' });
  const answers = [
    { svg: 'day' },
    { svg: 'night' },
    { error: 'syntax' },
    { svg: 'x'.repeat(MAX_MERMAID_SVG_CHARS + 1) },
  ];
  answers.forEach((result, id) => answer(frame, id, result));
  expect(await results).toEqual(['day', 'day', 'night', 'syntax', SVG_TOO_LARGE_REASON]);
  void all();
  await pass();
  // The second round adds only "bad". The oversized picture is not requested again, although it
  // also ended in an error.
  expect(sources(frame)).toEqual(['good', 'good', 'bad', 'large', 'bad']);
});

it('caches the fifty diagrams that were used last', async () => {
  for (let index = 0; index < 50; index += 1) void draw(String(index));
  // Using "0" again makes "1" the oldest, so "new" pushes out "1". The next "0" is still cached,
  // and "1" has to be requested again.
  for (const source of ['0', 'new', '0', '1']) void draw(source);
  expect(sources(await load()).slice(50)).toEqual(['new', '1']);
});

it('sends the colours of the requested theme, even if the theme changed while the frame was loading', async () => {
  document.documentElement.style.setProperty('--surface', 'white');
  void draw('pie');
  // The colour changes before the frame has loaded, so the request shows whether colours are read
  // at the call or when it is sent.
  document.documentElement.style.setProperty('--surface', 'black');
  expect((await load()).requests).toMatchObject([{ theme: 'light', tokens: { card: 'white' } }]);
});

it('replaces a frame that hangs, and requests each diagram once more', async () => {
  const results = Promise.all([draw('one'), draw('endless')]);
  const hung = await load();
  await pass(MERMAID_RENDER_TIMEOUT_MS);
  const next = await load();
  expect([hung.isConnected, sources(next)]).toEqual([false, ['one', 'endless']]);
  // Both diagrams were sent again as ids 2 and 3. This answer has a current id but comes from the
  // discarded frame, so it must not count.
  answer(hung, 2, { svg: 'stale' });
  answer(next, 2, { svg: 'fresh' });
  // "endless" runs out of time in its second frame too, and now fails instead of being requested a
  // third time.
  await pass(MERMAID_RENDER_TIMEOUT_MS);
  expect(await results).toEqual(['fresh', RENDER_TIMED_OUT_REASON]);
});

it('discards a frame that does not load or was removed from the page, and creates a new one', async () => {
  const unloaded = draw('pie');
  await pass(10_000);
  expect(await unloaded).toBe('mermaid render frame failed to load');
  const detached = draw('pie');
  // The frame is removed after it has received "pie", so that draw must fail instead of waiting
  // for an answer.
  (await load()).remove();
  void draw('next');
  expect(await detached).toBe('mermaid render frame detached');
  // The three frames are the one that never loaded, the one that was removed and the one for
  // "next", which does not receive "pie" again.
  expect([sources(await load()), frames.length]).toEqual([['next'], 3]);
});
