// Measures how quickly long conversations and long lists of conversations are read.
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { encodeCwdDir } from '@/main/sessions/harnessLog';
import { SESSION_HEAD_BYTES } from '@/main/sessions/sessionFiles';
import { SessionStore } from '@/main/sessions/sessionStore';
import { readCliSessionMessagesAsync } from '@/main/sessions/transcriptReaders';
import { compare, inTemporaryFolder, type Measurement } from './measurement';
import { openStores, storeChats } from './storedSessions';

/** A conversation as in real work: prompts, thoughts, tool calls, and outputs of a few kilobytes. */
function* harnessLogLines(cwd: string, sessionId: string): Generator<string> {
  const start = Date.UTC(2025, 0, 1);
  let count = 0;
  let parentId: string | undefined;
  const line = (type: string, fields: object): string => {
    const id = (++count).toString(16).padStart(8, '0');
    const text = JSON.stringify({
      type,
      id,
      parentId,
      timestamp: new Date(start + count * 400).toISOString(),
      ...fields,
    });
    parentId = id;
    return text;
  };
  const message = (fields: object) => line('message', { message: { timestamp: start + (count + 1) * 400, ...fields } });
  yield line('session', { id: sessionId, cwd });
  for (let turn = 0; ; turn++) {
    yield message({
      role: 'user',
      content: [{ type: 'text', text: `Please look at module ${turn} and fix what is wrong.` }],
    });
    for (let step = 0; step < 6; step++) {
      const call = {
        type: 'toolCall',
        id: `call-${step}`,
        name: 'bash',
        arguments: { command: `grep -rn "module${turn}" src | head -${step}` },
      };
      const thinking = 'The module reads its settings twice, and the second time wins. '.repeat(6);
      yield message({
        role: 'assistant',
        content: [{ type: 'thinking', thinking }, call],
        stopReason: 'toolUse',
        model: 'auto',
      });
      const output = `src/module${turn}.ts:${step}: const value = "read \\"me\\"";\n`.repeat(60);
      yield message({
        role: 'toolResult',
        toolCallId: call.id,
        toolName: 'bash',
        content: [{ type: 'text', text: output }],
        isError: false,
      });
    }
    yield message({
      role: 'assistant',
      content: [{ type: 'text', text: 'Done: the settings are read **once** now.\n\n'.repeat(12) }],
      stopReason: 'stop',
    });
  }
}

/** Measures reading and parsing a 50 MB agent log, compared with `JSON.parse` for its lines. */
export function benchHarnessLogParse(): Promise<Measurement> {
  return inTemporaryFolder(async (dir) => {
    const cwd = '/home/ana/app';
    const sessionId = randomUUID();
    const lines: string[] = [];
    let bytes = 0;
    for (const line of harnessLogLines(cwd, sessionId)) {
      lines.push(line);
      bytes += line.length + 1;
      if (bytes >= 50 * 1024 * 1024) break;
    }
    const file = path.join(dir, encodeCwdDir(cwd), `${sessionId}.jsonl`);
    fs.mkdirSync(path.dirname(file));
    fs.writeFileSync(file, `${lines.join('\n')}\n`);
    let age = 0;
    return compare(
      'parsing a 50 MB agent log',
      3,
      async () => {
        // Without a new modification time, the messages would come from the cache.
        fs.utimesSync(file, 1_000_000 + ++age, 1_000_000 + age);
        const { messages } = await readCliSessionMessagesAsync(cwd, sessionId, dir);
        if (messages.length < lines.length - 1) throw new Error('The log was not parsed.');
      },
      () => {
        for (const line of lines) JSON.parse(line);
      },
    );
  });
}

/** Measures filling the session lists from 10,000 files, compared with reading the first 4 KB of each. */
export function benchSessionIndex(): Promise<Measurement> {
  const COUNT = 10_000;
  return inTemporaryFolder(async (dir) => {
    const { dataDir, projectStore, sessionStore } = await openStores(dir);
    storeChats(sessionStore, COUNT);
    const sessionsDir = path.join(dataDir, 'sessions');
    const files = (await sessionStore.listFiles()).map((name) => path.join(sessionsDir, name));
    const head = Buffer.allocUnsafe(SESSION_HEAD_BYTES);
    return compare(
      'filling the session index from 10,000 files',
      2,
      async () => {
        const store = new SessionStore(sessionsDir, projectStore);
        await store.bootstrapIndex();
        if (store.listMeta().length !== COUNT) throw new Error('Sessions are missing from the index.');
      },
      () => {
        for (const file of files) {
          const descriptor = fs.openSync(file, 'r');
          fs.readSync(descriptor, head, 0, SESSION_HEAD_BYTES, 0);
          fs.closeSync(descriptor);
        }
      },
    );
  });
}
