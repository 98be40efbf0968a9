// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Markdown } from './Markdown';
import { filterUrl } from './urlFilter';

const openUrl = vi.fn(async () => ({ ok: true, data: undefined }));
const probePath = async () => ({ ok: true, data: { kind: null, mimeType: null, cwdRelative: null } });
beforeEach(() => void Object.assign(globalThis, { vexel: { openUrl, probePath } }));
afterEach(() => {
  cleanup();
  openUrl.mockClear();
});

const textOf = (source: string): string | null => render(<Markdown>{source}</Markdown>).container.textContent;

it.each([
  ['time 12:30:45, note:+1: and word:smile:', 'time 12:30:45, note:+1: and word:smile:'],
  ['hal::battery::level, a::b::key::read :smile::smile:', 'hal::battery::level, a::b::key::read 😄😄'],
  ['so :smile: `:smile: a:smile:`', 'so 😄 :smile: a:smile:'],
  ['a <b onclick="x()">b</b>', 'a <b onclick="x()">b</b>'],
  ['<script>alert(1)</script>', '<script>alert(1)</script>'],
  ['*Leser*innen* und Autor*innen, 2*3*4', 'Leser*innen und Autor*innen, 2*3*4'],
  ['5~7 mm or 8~9 mm, ~~not~~ 10', '5~7 mm or 8~9 mm, not 10'],
  ['**W**ord, w**or**d, 这是*重点*内容', 'Word, word, 这是重点内容'],
  ['これは**「重要」**です。**次に**進みます。한국어**(KR)**는', 'これは「重要」です。次に進みます。한국어(KR)는'],
  ['打开**http://a.b:80**。看http://a.b，再点**登录**', '打开http://a.b:80。看http://a.b，再点登录'],
])('shows %s', (source, expected) => expect(textOf(source)).toBe(expected));

it('truncates text that is too long, and says so', () => {
  expect(textOf('x'.repeat(64_000))).toHaveLength(64_000);
  expect(textOf('x'.repeat(64_001))).toMatch(/^x{64000}… message truncated — showing 64,000 of 64,001 characters$/);
});

it('shows the source of Markdown that is nested too deeply, even while it is streaming', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const source = `${'>'.repeat(500)} deep`;
  const { container, rerender } = render(<Markdown fadeInWords>{source}</Markdown>);
  rerender(<Markdown>{`${source} down`}</Markdown>);
  expect(container.textContent).toBe(`${source} down`);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});

it('opens only safe links, with the operating system', () => {
  render(<Markdown>{'[web](https://a.b/c) [part](#top) [script](javascript:alert(1)) [app](vexel://x)'}</Markdown>);
  const click = (name: string): boolean => fireEvent.click(screen.getByText(name));
  expect(['web', 'part', 'script', 'app'].filter(click)).toEqual(['part']);
  expect(openUrl.mock.calls).toEqual([['https://a.b/c']]);
  expect(screen.getByText('script').getAttribute('href')).toBe('');
});

it.each([
  ['“https://a.b/c”, „https://a.b/d“', 'https://a.b/c', 'https://a.b/d'],
  ['打开http://a.b:80/查看，または http://a.b:81/を開く', 'http://a.b:80/', 'http://a.b:81/'],
  ['前端：http://a.b:80，后端：http://a.b:81。', 'http://a.b:80', 'http://a.b:81'],
  ['（https://a.b/c）とhttps://a.b/dを開く', 'https://a.b/c', 'https://a.b/d'],
  ['문서(https://a.b/c)는 http://a.b:80에서', 'https://a.b/c', 'http://a.b:80'],
  ['{"url":"https://a.b/c","id":1} (www.a.b/d_(e)).', 'https://a.b/c', 'http://www.a.b/d_(e)'],
  ['请访问 www.a.b/c。或 www.a.b/d，谢谢', 'http://www.a.b/c', 'http://www.a.b/d'],
  ['(https://a.b/?t=(from:(d:1),to:(d:2))&x=1)', 'https://a.b/?t=(from:(d:1),to:(d:2))&x=1'],
  ['https://a.b/$$中文/C_言語/Größe–ß.', 'https://a.b/$$中文/C_言語/Größe–ß'],
])('finds the end of each address in replies and prompts such as %s', (source, ...addresses) => {
  for (const typed of [false, true]) {
    const { container } = render(<Markdown typed={typed}>{source}</Markdown>);
    expect(container.textContent).toBe(source);
    const links = [...container.querySelectorAll('a')];
    expect(links.map((link) => decodeURI(link.getAttribute('href')!))).toEqual(addresses);
  }
});

it('leaves addresses in links and code as they are', () => {
  const { container } = render(<Markdown>{'[a](https://a.b/c中文 "d") `curl "https://a.b/c"`, \uFEFF'}</Markdown>);
  expect(container.textContent).toBe('a curl "https://a.b/c", \uFEFF');
  expect(container.querySelector('a')?.getAttribute('href')).toBe(encodeURI('https://a.b/c中文'));
});

it('scrolls to a heading when its link in a table of contents is clicked', () => {
  const scrollIntoView = vi.spyOn(Element.prototype, 'scrollIntoView').mockImplementation(() => undefined);
  const links = '[one](#whats-new) [two](#whats-new-1) [three](#gr%C3%B6%C3%9Fe--ma%C3%9F)';
  const { container } = render(<Markdown>{`${links}\n\n# What's *new*?\n\n# What's new\n\n## Größe & Maß`}</Markdown>);
  for (const link of container.querySelectorAll('a')) expect(fireEvent.click(link)).toBe(false);
  expect(scrollIntoView.mock.contexts).toEqual([...container.querySelectorAll('h1, h2')]);
  scrollIntoView.mockRestore();
});

it('shows the description and the path of an image that is a file', () => {
  expect(textOf('![A chart](docs/my%20chart.png) ![](/tmp/b.png)')).toBe('A chart · docs/my chart.png /tmp/b.png');
});

it.each([
  'javascript:alert(1)',
  ' JavaScript:x',
  'java\nscript:x',
  'data:text/html,x',
  'vbscript:x',
  'javascript:/a.b/',
  'blob:x',
])('removes the address %j', (url) => expect(filterUrl(url)).toBe(''));

it.each(['https://a.b', 'docs/a.md:3', 'guide.md:12-20', 'C:%5Cwork%5Ca.c', '#top', 'a?b=c:d', 'mailto:a@b.c'])(
  'keeps the address %s',
  (url) => expect(filterUrl(url)).toBe(url),
);

it('shows invisible characters in code as escapes, and copies exactly the code', () => {
  const writeText = vi.fn(async () => undefined);
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  const code = 'if (a < b) {\n\treturn "c\u202e\u2066";\n\n}';
  const { container } = render(<Markdown>{`\`ls\u00a0# x\`\n\n\`\`\`ts\n${code}\n\`\`\``}</Markdown>);
  const escapes = [...container.querySelectorAll('[data-escape]')].map((element) =>
    element.getAttribute('data-escape'),
  );
  expect(escapes).toEqual(['\\u00a0', '\\u202e\\u2066']);
  fireEvent.click(screen.getByRole('button', { name: 'Copy code' }));
  expect(writeText).toHaveBeenCalledWith(code);
  vi.unstubAllGlobals();
});

it('fades in only new words, and keeps the elements when the reply ends', () => {
  const start = 'First.\n\nSee [the docs][1].\n\n';
  const { container, rerender } = render(<Markdown fadeInWords>{start}</Markdown>);
  const fading = () => [...container.querySelectorAll('.animate-word-fade-in')].map((span) => span.textContent);
  expect(fading()).toEqual([]);
  const added = 'Two words\n\n| a | b |\n|---|---|\n| 1 | 2 |';
  rerender(<Markdown fadeInWords>{start + added}</Markdown>);
  expect(fading()).toEqual(['Two', 'words', 'a', 'b', '1', '2']);

  const first = screen.getByText('First.');
  rerender(<Markdown>{`${start}${added}\n\n[1]: https://a.b`}</Markdown>);
  expect(container.querySelector('span')).toBeNull();
  expect(screen.getByText('First.')).toBe(first);
  expect(screen.getByText('the docs').getAttribute('href')).toBe('https://a.b');
});

it('renders links and footnotes as soon as their definitions have arrived, while the reply is still streaming', () => {
  const start = 'See [the docs][1] and a note[^n].\n\n';
  const { container, rerender } = render(<Markdown fadeInWords>{start}</Markdown>);
  const paragraph = container.querySelector('p');
  expect(paragraph?.textContent).toBe('See [the docs][1] and a note[^n].');
  rerender(<Markdown fadeInWords>{`${start}[1]: https://a.b\n[^n]: More.\n\nAnd`}</Markdown>);
  expect(paragraph?.textContent).toBe('See the docs and a note1.');
  expect(container.querySelector('p a')?.getAttribute('href')).toBe('https://a.b');
});

it('shows a line that looks like a link definition once it is text, or when the reply pauses there', () => {
  vi.useFakeTimers();
  const { container, rerender } = render(<Markdown fadeInWords>{'Shall I?\n\n[yes/'}</Markdown>);
  const textAfter = (text: string) => {
    rerender(<Markdown fadeInWords>{`Shall I?\n\n${text}`}</Markdown>);
    return container.textContent;
  };
  expect(textAfter('[yes/no]')).toBe('Shall I?');
  act(() => void vi.advanceTimersByTime(1000));
  expect(container.textContent).toBe('Shall I?[yes/no]');
  expect(textAfter('[yes/no]: https')).toBe('Shall I?');
  expect(textAfter('[yes/no]: https is')).toBe('Shall I?[yes/no]: https is');
  vi.useRealTimers();
});

it('lets a caller render an element itself, and passes the whole element', () => {
  const Table = ({ node }: { node?: { children: unknown[] } }) => (
    <i>{JSON.stringify(node).match(/"td"/g)?.length} cells</i>
  );
  const components = { table: Table };
  render(<Markdown components={components}>{'| a | b |\n|---|---|\n| 1 | 2 |\n| 3 | 4 |'}</Markdown>);
  expect(screen.getByText('4 cells')).toBeTruthy();
});

it('shows all text of a table row that has too many cells', () => {
  const table = '| a | b |\n|---|---|\n| c | `d | e` | f |\n| g |';
  for (const typed of [false, true]) {
    const { container } = render(<Markdown typed={typed}>{table}</Markdown>);
    const cells = [...container.querySelectorAll('td')].map((cell) => cell.textContent);
    expect(cells.slice(0, 3)).toEqual(['c', '`d | e` | f', 'g']);
  }
  const { container } = render(<Markdown>{'| a |\n|---|\n| b | |'}</Markdown>);
  expect(container.querySelector('td')?.textContent).toBe('b');
});

const fill = (piece: string, chars = 60_000): string => piece.repeat(chars / piece.length);

it.each([
  ['delimiters', fill('a*_')],
  ['delimiters in many blocks', fill(`${fill('a*_', 1200)}\n\n`)],
  ['closing brackets', fill('a]')],
  ['bullets', `${fill('- ')}x`],
  ['two long runs', `${fill('*', 30_000)}a${fill('*', 30_000)}`],
  ['words after an open bracket', `[${fill('b ')}`],
  ['an address followed by many full stops', `www.a${fill('.')}a`],
  ['lines that lack the mark of their quote', `> ${fill('a\n')}`],
  ['underlined headings', fill('a\n=\n')],
  ['short rows in a wide table', `${fill('|a', 1000)}\n${fill('|-', 1000)}\n${fill('a\n', 2000)}`],
  ['references to a long address', `[a]: /${fill('x', 30_000)}\n\n${fill('[a] ', 2000)}`],
])('shows the source of Markdown that would block the page: %s', (_shape, source) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const { container } = render(<Markdown fadeInWords>{source}</Markdown>);
  expect(container.querySelector('div.markdown-verbatim')?.textContent).toBe(source);
  warn.mockRestore();
});

it.each([
  '**Item**: see [this](https://a.b) and *that*\n',
  '[12:00] [INFO] some_module.do_it(a_b) ok\n',
  '{"name":"item","url":"https://a.b/api/items/1","next":"https://a.b/api/items/2"},',
])('renders hundreds of pieces like %j', (line) => {
  const { container } = render(<Markdown fadeInWords>{`# Title\n${line.repeat(500)}`}</Markdown>);
  expect(container.querySelector('h1')?.textContent).toBe('Title');
});

it.each([fill('a'), fill('a\n')])('does not highlight code that would block the page (%#)', (code) => {
  const { container } = render(<Markdown fadeInWords>{`~~~c\nreturn ${code}\n~~~`}</Markdown>);
  expect(container.querySelector('pre')?.textContent).toBe(`return ${code}`);
  expect(container.querySelector('.hljs-keyword')).toBeNull();
});

it('does not count delimiters in code towards the limits', () => {
  const code = 'a[*_]'.repeat(5000);
  const { container } = render(<Markdown fadeInWords>{`~~~\n${code}\n~~~`}</Markdown>);
  expect(container.querySelector('pre')?.textContent).toBe(code);
});

it.each(['https://a.b/?secret', '//a.b/x', 'https://docs.example@a.b/x'])(
  'loads the image %s only after a click',
  (src) => {
    const { container } = render(<Markdown>{`[![A chart](${src})](https://c.d)`}</Markdown>);
    expect(container.querySelector('img')).toBeNull();
    fireEvent.click(screen.getByRole('button', { name: /^A chart.*Load image from a\.b$/ }));
    expect(container.querySelector('img')?.getAttribute('src')).toBe(src);
    expect(openUrl).not.toHaveBeenCalled();

    fireEvent.error(screen.getByRole('img'));
    fireEvent.click(screen.getByRole('button', { name: /Could not load image from a\.b$/ }));
    expect(container.querySelector('img')).not.toBeNull();
  },
);

it('renders a heading below a link definition only once', () => expect(textOf('[foo]: /url\nbar\n===')).toBe('bar'));

it('shows text that the user has typed as it is, except for code and links', () => {
  const paragraphs = [
    '# comment\nif a:\n    b()  ',
    '\n    # more\n\tc()',
    '12. März\n3. April\n  - [x] done\n* * *',
    'name: x\n---\n[error]: none\n[^a]: none',
    'src/**/*.ts __init__.py ~/a~ \\d\\. &amp; :key: \\\nls',
    'rows[0](event), vector<std::string>, [a](https://a.b), ![a](b.png)',
    '>100 users\n>>> a',
    'Wie geht`s? Ich hab`s, hab``s.',
    'why?\n<a>\n  <!-- b -->\n  <c/>\n</a>',
    'const sum: number\n      ~~~\nFound 1 error',
  ];
  const { container } = render(<Markdown typed>{`${paragraphs.join('\n\n')}\n\n1. \`a\` https://a.b`}</Markdown>);
  const shown = [...container.querySelectorAll('p')].map((paragraph) => paragraph.textContent);
  expect(shown).toEqual([...paragraphs, '1. `a` https://a.b']);
});

it('ends a typed address before the bracket or quotation mark that closes it, as in a copied e-mail or JSON', () => {
  const text = 'Track it<https://a.b/c?d=1>, or „https://a.b/e“.\n{"url":"https://a.b/f","id":1} (www.a.b/g_(h)).';
  const { container } = render(<Markdown typed>{text}</Markdown>);
  expect(container.textContent).toBe(text);
  const addresses = [...container.querySelectorAll('a')].map((link) => link.getAttribute('href'));
  expect(addresses).toEqual(['https://a.b/c?d=1', 'https://a.b/e', 'https://a.b/f', 'http://www.a.b/g_(h)']);
});

it.each([
  ['1. ```js\n   a\n   ```\n2. ```\nif a:\n    b()\n```\n3. text', '1.', '<a>', '2.', '<if a:\n    b()>', '3. text'],
  ['```SELECT `a`\nFROM b;```\nWhy?\n```\n  c', '<SELECT `a`\nFROM b;>', 'Why?', '<  c>'],
  ['Fix this: ```\r\n  a\r\n```\r\nThanks', 'Fix this:', '<  a>', 'Thanks'],
  ['修复：``` js\na\n``` 谢谢', '修复：', '<a>', ' 谢谢'],
  ['Fix ```js\na\n``` and\nthis ```b()\nc()```.', 'Fix', '<a>', ' and\nthis', '<b()\nc()>', '.'],
  ['No ``` fences, please:\n```json\n{}\n```\nThanks', 'No ``` fences, please:', '<{}>', 'Thanks'],
  ["if a.startswith('```'):\n    a = a.strip('```')\nand no ```\nat all"],
  ['````md\n```js\na\n```\n````', '<```js\na\n```>'],
  ['sql(`\n  SELECT 1\n`)  \n  .run()\n> ```\n> quote\n> ```\n * ```\n * comment\n * ```\n */'],
  ['```a``` b'],
])('finds the code in the typed text %j', (text, ...blocks) => {
  const { container } = render(<Markdown typed>{text}</Markdown>);
  const shown = [...container.querySelectorAll('p, pre')].map(({ tagName, textContent }) =>
    tagName === 'PRE' ? `<${textContent}>` : textContent,
  );
  expect(shown).toEqual(blocks.length > 0 ? blocks : [text]);
});

it('shows a typed table, with its cells as they were typed', () => {
  const text = 'Sort:\n| a | b |\n|---|--:|\n| __init__.py | x\\|y |\nby b';
  const { container } = render(<Markdown typed>{text}</Markdown>);
  const cells = [...container.querySelectorAll('th, td')].map((cell) => cell.textContent);
  expect(cells).toEqual(['a', 'b', '__init__.py', 'x\\|y']);
  const around = [...container.querySelectorAll('p')].map((paragraph) => paragraph.textContent);
  expect(around).toEqual(['Sort:', 'by b']);
});

it.each([
  ['> ', '> '],
  ['- ', '  '],
])('mounts a finished block inside "%s" only once, whatever follows it', (opening, mark) => {
  const lines = ['Look:', '```js', 'a', '```', ...Array<string>(30).fill('some more words in a line'), '', 'Loose.'];
  let source = opening;
  const { container, rerender } = render(<Markdown fadeInWords>{source}</Markdown>);
  const seen = new Set<Element | null>();
  for (const [index, line] of [...lines.map((line) => `${line}\n${mark}`), '\n\nOutside.\n\n', 'End.'].entries()) {
    source += line;
    rerender(<Markdown fadeInWords={line !== 'End.'}>{source}</Markdown>);
    if (index >= 3) seen.add(container.querySelector('pre'));
  }
  expect([...seen].map((pre) => pre?.textContent)).toEqual(['a']);
});
