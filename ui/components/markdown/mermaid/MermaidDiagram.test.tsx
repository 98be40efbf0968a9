// Diagrams in Markdown, with a test double for the frame.
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fenced } from '@/test/doubles/harness/scenes/diagrams';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { Markdown } from '../Markdown';
import { MAX_MERMAID_DIAGRAMS_PER_MESSAGE, MAX_MERMAID_SOURCE_CHARS } from './limits';
import { renderMermaid } from './renderClient';

// Renders the whole Markdown component with renderMermaid mocked, so the tests see which fences
// become diagrams and what is requested for them, without a frame. The mock answers with an SVG
// whose text names the source and the theme, and that text is what the assertions read back from
// the page. Each test starts in the light theme with an empty record of calls.
vi.mock('./renderClient');
const drawn = vi.mocked(renderMermaid);
const svgOf = (text: string) => `<svg xmlns="http://www.w3.org/2000/svg"><text>${text}</text></svg>`;

beforeEach(() => {
  useUiStore.setState({ resolvedTheme: 'light' });
  drawn.mockReset().mockImplementation(async (source, theme) => svgOf(`${source} in ${theme}`));
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * The SVG is inlined in the button, so the button's text is the text of the picture, such as "pie
 * in light".
 */
const pictures = () => screen.queryAllByLabelText('Open diagram full screen').map(({ textContent }) => textContent);
const badges = () => screen.queryAllByLabelText('Diagram could not be rendered');
/**
 * The asynchronous act lets the mocked promise settle and the component update before the test
 * goes on.
 */
const show = (text: string) => act(async () => render(<Markdown>{text}</Markdown>));

// A closing fence needs the same character, at least the opening length, and at most three columns
// of indentation inside its container. Six spaces therefore close the fence in "1. " (6 - 3 = 3)
// but not in "- " (6 - 2 = 4). The "Mermaid" row is closed, but the language is compared with its
// case.
it.each([
  [true, '```mermaid\npie\n`````  \t'],
  [true, '~~~mermaid\r\npie\r\n~~~\r\n'],
  [true, '> > ```mermaid\n> > pie\n> > ```'],
  [true, '1. ```mermaid\n   pie\n      ```'],
  [false, '```mermaid\npie\n``'],
  [false, '````mermaid\npie\n```'],
  [false, '```mermaid\npie\n~~~'],
  [false, '```Mermaid\npie\n```'],
  [false, '> ```mermaid\n> pie\n> > ```'],
  [false, '> ```mermaid\n> pie\n\nThe quote has ended.'],
  [false, '- ```mermaid\n  pie\n      ```'],
])('is %s that %j is drawn as a diagram', async (isDiagram, text) => {
  await show(text);
  expect(pictures()).toEqual(isDiagram ? ['pie in light'] : []);
});

it('draws each diagram of a streaming reply once, and counts the diagrams of the whole reply', async () => {
  // With a limit of 20 this gives 22 diagrams, so the last two must be refused.
  const sources = Array.from({ length: MAX_MERMAID_DIAGRAMS_PER_MESSAGE + 2 }, (_, index) => `pie ${index}`);
  // While it is streaming, a long fence is parsed in runs of lines.
  const long = 'word '.repeat(90);
  sources[3] += '\nline'.repeat(30);
  const quoted = (fence: string) => `${long}\n${fence}\n${long}`.replace(/^/gm, '> ');
  // A blank line between two items makes the entire Markdown list loose, so the end of the text
  // changes how the earlier item with the diagram is rendered. That must not draw it again.
  const listed = (fence: string) => `- ${long}\n${fence.replace(/^/gm, '  ')}\n- tight\n\n- loose`;
  const places = new Map([
    [1, quoted],
    [2, listed],
    [sources.length - 2, quoted],
    [sources.length - 1, listed],
  ]);
  const text = sources
    .map(fenced)
    .map((fence, index) => places.get(index)?.(fence) ?? fence)
    .join('\n\n');
  const allowed = sources.slice(0, MAX_MERMAID_DIAGRAMS_PER_MESSAGE);

  // Time stands still, so that no update has to wait.
  vi.useFakeTimers({ toFake: ['performance'] });
  const { rerender } = render(<Markdown fadeInWords>{''}</Markdown>);
  // The bound goes one step past the length so that the last slice holds the full text: for 50
  // characters the ends are 0, 23, 46 and 69.
  for (let end = 0; end < text.length + 23; end += 23) {
    await act(async () => rerender(<Markdown fadeInWords>{text.slice(0, end)}</Markdown>));
  }
  expect([pictures().length, badges().length]).toEqual([allowed.length, 2]);
  await act(async () => rerender(<Markdown>{text}</Markdown>));
  expect([pictures().length, badges().length]).toEqual([allowed.length, 2]);
  // This covers the streaming and the final render together. The mock has no cache, so a diagram
  // that was mounted anew would appear here as a second call.
  expect(drawn.mock.calls.map(([source]) => source)).toEqual(allowed);
});

it('shows the source of a diagram that fails, and does not try to draw one that is too large', async () => {
  drawn.mockRejectedValue(new Error('no such kind'));
  const large = 'x'.repeat(MAX_MERMAID_SOURCE_CHARS + 1);
  const { container } = await show(`${fenced('<b>nonsense')}\n${fenced(large)}`);
  // The tag has to come back as text, which shows that the source is not parsed as HTML.
  expect([...container.querySelectorAll('pre')].map(({ textContent }) => textContent)).toEqual(['<b>nonsense', large]);
  expect(badges()).toHaveLength(2);
  // Both diagrams show a badge, but the one that is a character over the limit is refused before
  // anything is requested.
  expect(drawn).toHaveBeenCalledOnce();
});

it('drops a picture that arrives after the theme has changed', async () => {
  let finish!: (svg: string) => void;
  // Only the first request, for the light theme, is held back. The one for the dark theme falls
  // through to the default implementation and is answered at once.
  drawn.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)));
  await show(fenced('pie'));
  await act(async () => useUiStore.setState({ resolvedTheme: 'dark' }));
  await act(async () => finish(svgOf('late')));
  expect(pictures()).toEqual(['pie in dark']);
});
