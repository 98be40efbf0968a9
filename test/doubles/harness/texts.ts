// Long text for the scripted agent's replies.

const SECTIONS = [
  `## Reading the configuration

The loader reads the file **once** and keeps the result. A missing file is no error; the defaults apply.

| setting | default | meaning |
|---|---|---|
| \`retries\` | 3 | how often a request is tried |
| \`timeout\` | 30 s | how long an answer may take |
| \`cache\` | on | whether answers are kept |

`,
  `## What to change

1. Read the file before the first request.
2. Check every value, and say which one is wrong.
   - A number out of range names the range.
   - An unknown key is *ignored*, with a warning.
3. Keep the old values when the new ones don't hold.

`,
  `## The code

\`\`\`ts
export async function loadConfig(path: string): Promise<Config> {
  const text = await readFile(path, 'utf8').catch(() => '{}');
  const { retries = 3, timeout = 30_000 } = JSON.parse(text); // defaults
  return { retries, timeout };
}
\`\`\`

> The comment says why there is no check here: the caller has one.

`,
  `## Open questions

Should a changed file be read again while the program runs? A watcher costs little, yet it makes two readers of one value possible, and they may disagree for a moment. Calling \`loadConfig\` again at the start of each request is simpler and nearly as fast. ~~A signal~~ An event could tell the others.

- [x] defaults
- [ ] reload

`,
];

/** Returns complete sections of Markdown with at least this many characters, numbered so that no two are equal. */
export function sections(characters: number): string {
  let text = '';
  for (let index = 0; text.length < characters; index += 1) {
    text += (SECTIONS[index % SECTIONS.length] ?? '').replace('## ', `## ${index + 1}. `);
  }
  return text;
}

/** Returns Markdown with exactly this many characters. */
export const markdown = (characters: number): string => sections(characters).slice(0, characters);

/** Returns small tokens that show their own position: "0 1 2 …", twenty per line. */
export const tokens = (count: number): string[] =>
  Array.from({ length: count }, (_, index) => `${index}${index % 20 === 19 ? '\n' : ' '}`);

/** Replies that remain a single block however long they get, line by line. */
export const LONG_BLOCKS: Record<string, (line: number) => string> = {
  'code in a list item': (n) =>
    n === 0 ? '1. Write this:\n\n   ```ts\n' : `   const value${n} = compute("${n}"); // one more line\n`,
  'lines without a blank one': (n) => `Line ${n} of a long reply, with ${n % 4 ? 'a few' : '**a few**'} words more.\n`,
  'a quote': (n) => `> Line ${n} of a long quote, with a few words more.\n${n % 3 === 2 ? '>\n' : ''}`,
  'a sub-list': (n) => (n === 0 ? '- All of them:\n' : `  - item ${n} of a long list, with a few words more\n`),
};
