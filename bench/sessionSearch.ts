// Measures the search in past conversations, both when their logs are in memory and for the first time.
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { encodeCwdDir } from '@/main/sessions/harnessLog';
import { readCorpus } from '@/main/sessions/search/corpus';
import { searchSessions } from '@/main/sessions/search/sessionSearch';
import { bestOf, compare, inTemporaryFolder, type Measurement, timed } from './measurement';

const LOGS = 1000;
const FOLDERS = 40;
const TURNS = 10;
/** The first word is in every conversation, and the second in every fiftieth. */
const WORDS = ['harbour', 'zebra'] as const;

const SYLLABLES = ['ba', 'ko', 'ri', 'ten', 'mu', 'sal', 'do', 'ne', 'vi', 'lo', 'gar', 'pe'];

/** Generates the same words in every run. As in a real language, few of them are common and most are rare. */
function createWords() {
  let seed = 1;
  const random = () => (seed = (seed * 48_271) % 2_147_483_647) / 2_147_483_647;
  const vocabulary = Array.from({ length: 3000 }, (_, index) =>
    Array.from(
      { length: 1 + Math.min(3, Math.floor(index / 20)) },
      () => SYLLABLES[Math.floor(random() * SYLLABLES.length)],
    ).join(''),
  );
  vocabulary[150] = WORDS[0];
  return (count: number) =>
    Array.from({ length: count }, () => vocabulary[Math.floor(vocabulary.length * random() ** 3)]).join(' ');
}

/** Writes logs of about 100 KB each. A fifth of each log is the text of the conversation. */
function writeLogs(root: string): void {
  const words = createWords();
  for (let log = 0; log < LOGS; log++) {
    const cwd = `/home/ana/app${log % FOLDERS}`;
    const id = `bench-${log}`;
    const lines: object[] = [{ type: 'session', id, cwd }];
    const say = (role: string, text: string) => {
      lines.push({ type: 'message', message: { role, content: [{ type: 'text', text }] } });
    };
    for (let turn = 0; turn < TURNS; turn++) {
      say('user', `${words(40)} ${turn === 0 && log % 50 === 0 ? 'Zebra' : ''}`);
      say('assistant', `**Done.** ${words(300)}`);
      const output = `src/${words(1)}.ts: const value = "read \\"me\\"";\n`.repeat(180);
      lines.push({ type: 'message', message: { role: 'toolResult', content: [{ type: 'text', text: output }] } });
    }
    const timestamp = new Date(Date.UTC(2025, 0, 1) + log * 3_600_000).toISOString();
    const dir = path.join(root, encodeCwdDir(cwd));
    fs.mkdirSync(dir, { recursive: true });
    fs.writeFileSync(
      path.join(dir, `1_${id}.jsonl`),
      lines.map((line, index) => `${JSON.stringify({ id: String(index), timestamp, ...line })}\n`).join(''),
    );
  }
}

const logsIn = (root: string): string[] =>
  fs.readdirSync(root).flatMap((dir) => fs.readdirSync(path.join(root, dir)).map((name) => path.join(root, dir, name)));

function ripgrepNote(root: string): string {
  const search = () => execFileSync('rg', ['--count', '--ignore-case', '--word-regexp', WORDS.join('|'), root]);
  try {
    search();
    const start = performance.now();
    search();
    return `ripgrep: ${(performance.now() - start).toFixed(0)} ms`;
  } catch {
    return 'ripgrep is not installed';
  }
}

export const benchSessionSearch = (): Promise<Measurement[]> =>
  inTemporaryFolder(async (root) => {
    writeLogs(root);
    const search = async () => {
      const { hits } = await searchSessions(WORDS.join(' '), 15, { sessionsRoot: root, metas: [] });
      if (hits.length < 15 || hits[0]?.matchedTerms.length !== 2) throw new Error('The search found the wrong logs.');
    };
    let age = 0;
    const first = await bestOf(
      5,
      () => {
        age++;
        // Without a new modification time, the text would come from the cache.
        for (const file of logsIn(root)) fs.utimesSync(file, 1_000_000 + age, 1_000_000 + age);
        return timed(search);
      },
      () =>
        timed(async () => {
          for (const file of logsIn(root)) {
            for (const line of (await fs.promises.readFile(file, 'utf8')).split('\n')) if (line) JSON.parse(line);
          }
        }),
    );
    const texts: string[] = [];
    await readCorpus(root, () => ({ add: (parts) => texts.push(...parts.map(({ normalized }) => normalized)) }));
    const repeated = await compare('two words in 1,000 logs, against indexOf in their texts', 1.5, search, () => {
      for (const file of logsIn(root)) fs.statSync(file);
      const found = WORDS.map((word) => texts.filter((text) => text.indexOf(word) >= 0).length);
      if (found.includes(0)) throw new Error('A word is missing in the texts.');
    });
    return [
      { ...repeated, note: ripgrepNote(root) },
      { name: 'the same without a cache, against reading the logs', unit: 'ms', ...first, aim: { ratio: 1.3 } },
    ];
  });
