import { execFile } from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { describe, expect, it } from 'vitest';
import { buildAcpContentBlocks } from '@/main/messageSender/contentBlocks';
import { VEXEL_SUBAGENT_SESSION_EVENT } from '@/shared/acp/sessionLog';
import type { SessionMeta } from '@/shared/types/session';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { bundleProgram } from '@/test/support/bundleProgram';
import { useTempDir } from '@/test/support/tempDir';
import { parseQuery } from './query';
import { findHarnessSession, searchSessions } from './sessionSearch';

const NOW = Date.UTC(2025, 5, 1);
const DAY = 86_400_000;
const dir = useTempDir();

const header = (id: string, cwd = '/home/ana/shop') => ({ type: 'session', id, cwd });
const says = (id: string, text: string, role = 'user') => ({
  type: 'message',
  id,
  message: { role, content: [{ type: 'text', text }] },
});
const calls = (...names: string[]) => ({
  type: 'message',
  message: { role: 'assistant', content: names.map((name) => ({ type: 'toolCall', id: name, name })) },
});

function writeLog(name: string, ...lines: (object | string)[]): string {
  const file = path.join(dir(), '--folder--', `${name}.jsonl`);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const text = lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line))).join('\n');
  fs.writeFileSync(file, text);
  return file;
}
const search = async (query: string, metas: Partial<SessionMeta>[] = []) =>
  (await searchSessions(query, 15, { sessionsRoot: dir(), now: NOW, metas: metas as SessionMeta[] })).hits;
const idsOf = async (query: string) => (await search(query)).map(({ harnessSessionId }) => harnessSessionId);

it.each([
  ['"old  Harbour" crane', ['crane'], ['old harbour']],
  ['"crane" crane Crane', [], ['crane']],
  ['one"two "', ['one'], ['two']],
  ['two" one two', ['two', 'one'], []],
  ['"" """', [], []],
])('parses the query %s', (text, terms, phrases) => {
  expect(parseQuery(text)).toEqual({ terms, phrases });
});

it('finds whole words regardless of case and accents, and returns the message', async () => {
  writeLog(
    'a',
    header('a'),
    says('1', 'Nothing'),
    says('2', 'In İstanbul, a Cafe\u0301 by the WASſER; see c++ or f(x)'),
  );
  writeLog('b', header('b'), says('3', '東京都のサーバーが, harbour1, the old\n  Harbour, ΟΔΟΣ'));
  writeLog('c', header('c'), says('4', 'Since v7.15, src/app/main.ts calls open(file) in dev16'));
  for (const [query, found] of [
    ['istanbul', 'a2'],
    ['İSTANBUL café', 'a2'],
    ['caf', undefined],
    ['wasser', 'a2'],
    ['c++', 'a2'],
    ['f(x)', 'a2'],
    ['東京', 'b3'],
    ['サーバー', 'b3'],
    ['"old harbour"', 'b3'],
    ['"harbour old"', undefined],
    ['harbour1', 'b3'],
    ['harbou', undefined],
    ['οδος', 'b3'],
    ['src/app/', 'c4'],
    ['pp/', undefined],
    ['.ts', 'c4'],
    ['open(', 'c4'],
    ['7.15', 'c4'],
    ['16', undefined],
  ] as const) {
    const [hit] = await search(query);
    expect([query, hit && `${hit.harnessSessionId}${hit.messageId}`]).toEqual([query, found]);
  }
});

it('finds attached texts and files, whose special characters are escaped in the log', async () => {
  const attachments = [
    { path: 'notes & more.txt', content: `The crane's driver said "no" to <3 & 4>` },
    { path: '/attachments/1ea3c4e4', name: "ana's report.pdf" },
  ];
  const content = buildAcpContentBlocks({ text: 'Compare:', attachments }, false);
  writeLog('a', header('a'), { type: 'message', id: '1', message: { role: 'user', content } });
  const [hit] = await search(`"crane's driver said" "ana's report.pdf"`);
  expect(hit?.matchedTerms).toHaveLength(2);
  expect(hit?.snippet).toContain('driver said "no" to <3 & 4>');
});

it('reads only messages, despite broken lines and missing times, and includes new ones', async () => {
  const file = writeLog(
    'a',
    '{"type":"message","id":"0","message":{"role":"toolResult","content":"cut off{"type":"message","id":"1","message":{"role":"user","content":[{"type":"text","text":"lantern"}]}}',
    'null',
    '{"type":"message","message":7}',
    { type: 'message', message: { role: 'toolResult', content: [{ type: 'text', text: 'hidden' }] } },
    { type: 'message', message: { role: 'assistant', content: [{ type: 'thinking', thinking: 'hidden' }] } },
  );
  writeLog('sub', header('sub'), { type: 'custom', customType: VEXEL_SUBAGENT_SESSION_EVENT }, says('1', 'lantern'));
  fs.symlinkSync(file, path.join(dir(), '--folder--', 'link.jsonl'));
  expect(await search('lantern hidden')).toMatchObject([
    { messageId: '1', updatedAt: null, matchedTerms: ['lantern'] },
  ]);
  expect(await search('hidden')).toEqual([]);

  fs.appendFileSync(file, `\n${JSON.stringify(says('9', 'the ferry has left'))}\n`);
  expect(await search('ferry')).toMatchObject([{ messageId: '9' }]);
  fs.rmSync(file);
  expect(await search('lantern')).toEqual([]);
});

describe('the order', () => {
  // The time must be found even though it is at the end of the record.
  const dated = (age: number) => ({
    type: 'message',
    message: { role: 'toolResult', content: [] },
    timestamp: new Date(NOW - age * DAY).toISOString(),
  });

  it('prefers matches in the title, then recent activity, then frequent matches', async () => {
    writeLog('old', header('old'), says('1', 'a crane'), dated(14));
    writeLog('often', header('often'), says('1', 'a crane, a crane'), dated(14));
    writeLog('recent', header('recent'), says('1', 'a crane'), dated(0));
    writeLog('titled', header('titled'), { type: 'session_info', name: 'The crane' }, says('1', 'a crane'), dated(14));
    expect(await idsOf('crane')).toEqual(['titled', 'recent', 'often', 'old']);
  });

  it('ranks a rare word above a frequent one', async () => {
    for (const id of ['a', 'b', 'c', 'd']) writeLog(id, header(id), says('1', id === 'd' ? 'lantern' : 'ship'));
    expect((await idsOf('ship lantern'))[0]).toBe('d');
  });
});

it('shows the last message of a conversation that only matches by its title or folder', async () => {
  const title = { type: 'session_info', name: 'Quay' };
  writeLog('a', header('a'), title, says('1', 'The first\n\nwords'), says('2', 'The last', 'assistant'));
  const hit = { messageId: '2', title: 'Quay', snippet: 'The first words' };
  expect(await search('quay')).toMatchObject([hit]);
  expect(await search('shop')).toMatchObject([hit]);
  // Phrases are searched in titles, not in folders. The home directory is never searched.
  expect(await search('"shop"')).toEqual([]);
  writeLog('b', header('b', os.homedir()), says('1', 'Hello'));
  expect(await search(path.basename(os.homedir()))).toEqual([]);
});

it('takes the name and mode of a match from its session, and otherwise from the log', async () => {
  const home = os.homedir();
  const reads = (count: number) => calls(...Array.from({ length: count }, () => 'reader'));
  const edits = (count: number) =>
    calls(...['edit', 'multi_Write2', 'BASH', 'apply_patch', 'multiedit'].slice(0, count), 'editor', 'rewrite');
  const logs = {
    little: [header('little', home), edits(4), reads(20)],
    much: [header('much', home), edits(5), reads(3)],
    homeless: [edits(1)],
    talk: [reads(7), edits(0)],
    elsewhere: [header('elsewhere')],
    known: [header('known')],
  };
  for (const [id, lines] of Object.entries(logs)) writeLog(id, ...lines, says('1', 'harbour'));
  const session = { id: 'mine', acpSessionId: 'known', scope: 'design', title: '{"quay":1}' } as const;
  const hits = await search('harbour', [session, { id: 'unbound' }]);
  expect(Object.fromEntries(hits.map((hit) => [hit.harnessSessionId, hit.scope]))).toEqual({
    little: 'chat',
    much: 'code',
    homeless: 'code',
    talk: 'chat',
    elsewhere: 'code',
    known: 'design',
  });
  expect(hits.filter(({ tavrinSessionId }) => tavrinSessionId)).toMatchObject([
    { tavrinSessionId: 'mine', title: session.title },
  ]);
  expect(new Set(hits.map(({ title }) => title))).toEqual(new Set([session.title, 'Untitled session']));
});

it('finds the log of a conversation by its file name or its content', async () => {
  writeLog('1_other', header('other'));
  writeLog('2_wanted', header('wanted'), { type: 'session_info', name: 'Quay' });
  writeLog('odd', header('renamed'));
  const found = await Promise.all(['wanted', 'renamed', 'missing'].map((id) => findHarnessSession(id, dir())));
  expect(found).toEqual([
    { harnessSessionId: 'wanted', title: 'Quay', cwd: '/home/ana/shop', scope: 'code' },
    { harnessSessionId: 'renamed', title: null, cwd: '/home/ana/shop', scope: 'code' },
    null,
  ]);
  // The log is cached, but its file no longer exists.
  fs.rmSync(path.join(dir(), '--folder--', '2_wanted.jsonl'));
  expect(await findHarnessSession('wanted', dir())).toBeNull();
});

it("finds everything even if the messages don't fit into memory", async () => {
  const text = 'All work is done in small steps. '.repeat(32_000);
  const names = Array.from({ length: 80 }, (_, index) => `log${index}`);
  for (const name of names) writeLog(name, header(name), says('1', `${text} Lantern of ${name}.`));
  const program = await bundleProgram('main/sessions/testing/searchLogs.ts', dir(), 'searchLogs');
  const args = ['--max-old-space-size=64', program, dir(), 'lantern'];
  const { stdout } = await promisify(execFile)(process.execPath, args, { maxBuffer: 1e7 });
  const hits = JSON.parse(stdout) as SessionSearchHit[];
  expect(hits.map(({ snippet }) => snippet.includes(' Lantern of log'))).toEqual(Array(5).fill(true));
});
