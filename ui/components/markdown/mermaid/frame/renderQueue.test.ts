// The frame's side of drawing diagrams, with the real renderer.
import { afterEach, expect, it, vi } from 'vitest';
import { DIAGRAMS } from '@/test/doubles/harness/scenes/diagrams';
import { RENDER_REQUEST_TYPE } from '../limits';
import { TOKEN_KEYS } from '../protocol';
import { handleRequest } from './renderQueue';

// Calls handleRequest directly with hand-made message events and collects what it posts to the
// parent window. The card colour serves as a marker: each request can have its own, and the
// finished SVG shows whose settings were used. Refusals can be checked at once, while drawn
// results have to be polled for.
afterEach(() => vi.restoreAllMocks());

const ORIGIN = 'https://page.invalid';
/**
 * The card comes after the spread, so it replaces the grey. An empty one makes the whole set
 * invalid.
 */
const tokensOf = (card: string) => ({ ...Object.fromEntries(TOKEN_KEYS.map((key) => [key, '#777777'])), card });

function ask(request: object, source: object = window.parent): void {
  const data = { type: RENDER_REQUEST_TYPE, theme: 'light', tokens: tokensOf('#ffffff'), source: 'pie', ...request };
  handleRequest({ data, source, origin: ORIGIN } as MessageEvent);
}

function listen() {
  const replies: { id: number; svg?: string; error?: string }[] = [];
  // A reply to any other origin is dropped, so a wrong target shows up as a missing reply.
  vi.spyOn(window.parent, 'postMessage').mockImplementation((result, origin: unknown) => {
    if (origin === ORIGIN) replies.push(result);
  });
  return replies;
}

// Id 1 comes from a foreign sender and gets no answer. The third request has no id, so its refusal
// carries -1.
it('rejects a request without a valid theme or colours immediately, and ignores other senders', () => {
  const replies = listen();
  ask({ id: 1, theme: 'auto' }, {});
  ask({ id: 2, theme: 'auto' });
  ask({ tokens: tokensOf('') });
  const error = 'mermaid render request rejected: unknown theme or missing token values';
  expect(replies).toMatchObject([
    { id: 2, error },
    { id: -1, error },
  ]);
});

it('draws one diagram after another, each in the requested colours, and continues after a failure', async () => {
  const replies = listen();
  const directive =
    '%%{init: {"theme": "forest", "htmlLabels": true, "themeVariables": {"primaryColor": "#ff0000"}}}%%';
  // All three are sent without waiting, so the order of the replies comes from the queue.
  ask({ id: 7, source: DIAGRAMS.flowchart, tokens: tokensOf('#abcdef') });
  ask({ id: 8, source: 'flowchart LR\n A[' });
  ask({ id: 9, source: `${directive}\n${DIAGRAMS.flowchart}`, theme: 'dark', tokens: tokensOf('#123456') });
  await expect.poll(() => replies.map(({ id }) => id)).toEqual([7, 8, 9]);
  expect(replies[0]!.svg).toMatch(/id="vexel-mermaid-7".*#abcdef/);
  expect(replies[1]!.error).toContain('line 2');
  expect(replies[2]!.svg).toContain('#123456');
  // The directive asks for red nodes and HTML labels, which the fixed settings don't let a diagram
  // change. The first colour would appear here if settings leaked from one request to the next.
  expect(replies[2]!.svg).not.toMatch(/#abcdef|#ff0000|foreignObject/);
});
