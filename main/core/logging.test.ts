import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import {
  buildLogRecord,
  createLogger,
  type LogRecord,
  MAX_LOG_BYTES,
  readLogDirFiles,
  registerLogSink,
  setDebugLogging,
  setLogDir,
} from './logging';

const record = (...args: unknown[]) => buildLogRecord(new Date(0), 'test', 'info', args);

describe('the record of a log call', () => {
  it('keeps its own fields if a property has the same name', () => {
    expect(record({ level: 'x', message: 'mine', n: 1 })).toEqual({
      ts: '1970-01-01T00:00:00.000Z',
      level: 'info',
      scope: 'test',
      message: 'mine',
      n: 1,
    });
    expect(record({ message: 'mine' }, 'done', { ok: true }).message).toBe('done {"ok":true}');
  });

  it('accepts any value without throwing', () => {
    const loop: Record<string, unknown> = { name: 'loop' };
    loop.self = loop;
    const twice = { a: 1 };
    const broken = {
      get secret(): string {
        throw new Error('no');
      },
    };
    const props = { loop, both: [twice, twice], big: { n: 1n }, when: new Date(0), broken, bare: Object.create(null) };
    const result = record(props, loop, 1n, undefined, Object.create(null));
    expect(JSON.parse(JSON.stringify(result))).toMatchObject({
      loop: '[object Object]',
      both: [{ a: 1 }, { a: 1 }],
      big: '[object Object]',
      when: '1970-01-01T00:00:00.000Z',
      message: '[object Object] 1 undefined {}',
    });
  });

  it('contains no file path of this computer', () => {
    const error = new Error('cannot read /home/ann/secret.txt');
    expect(JSON.stringify(record({ error }, 'failed', error))).not.toMatch(/home|logging\.test/);
  });
});

describe('the targets of a log call', () => {
  const tempDir = useTempDir();
  let dir: string;
  const log = createLogger('files');
  const lines = () =>
    fs
      .readFileSync(path.join(dir, 'logs/main.log'), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line) as LogRecord);

  beforeEach(() => {
    dir = tempDir();
    for (const method of ['info', 'debug', 'warn', 'error'] as const)
      vi.spyOn(console, method).mockImplementation(() => {});
  });
  afterEach(() => {
    setDebugLogging(false);
    vi.restoreAllMocks();
  });

  it('writes one line per call, debug lines only if they are enabled, and the original arguments to the console', () => {
    setLogDir(dir);
    log.info({ path: '/tmp/x' }, 'one');
    log.debug('hidden');
    setDebugLogging(true);
    log.debug('two');
    expect(lines().map((line) => line.message)).toEqual(['one', 'two']);
    expect(console.info).toHaveBeenCalledWith('[files] (path=/tmp/x)', 'one');
    expect(console.debug).toHaveBeenCalledTimes(1);
  });

  it('starts a new file when the old one is full, and keeps one older file', () => {
    fs.mkdirSync(path.join(dir, 'logs'));
    fs.writeFileSync(path.join(dir, 'logs/main.log'), 'x'.repeat(MAX_LOG_BYTES + 1));
    fs.writeFileSync(path.join(dir, 'logs/main.log.1'), 'older');
    setLogDir(dir);
    log.info('fresh');
    expect(lines()).toHaveLength(1);
    expect(fs.statSync(path.join(dir, 'logs/main.log.1')).size).toBe(MAX_LOG_BYTES + 1);
  });

  it('sends every record to every sink, whatever the others do', () => {
    const seen: string[] = [];
    const remove = [
      registerLogSink(() => {
        throw new Error('broken sink');
      }),
      registerLogSink((entry) => {
        seen.push(`a ${entry.message}`);
        remove[1]?.();
      }),
      registerLogSink((entry) => seen.push(`b ${entry.message}`)),
    ];
    log.debug('1');
    log.silly('never');
    log.warn('2');
    remove.forEach((off) => off());
    expect(seen).toEqual(['a 1', 'b 1', 'b 2']);
  });

  it('lists the current log files for a bug report', async () => {
    for (const name of ['memory-trend.jsonl', 'main.log', 'main.log.1', 'acp.jsonl'])
      fs.writeFileSync(path.join(dir, name), name);
    fs.mkdirSync(path.join(dir, 'folder.log'));
    expect((await readLogDirFiles(dir)).map((file) => String(file.data))).toEqual([
      'acp.jsonl',
      'main.log',
      'memory-trend.jsonl',
    ]);
    expect(await readLogDirFiles(path.join(dir, 'missing'))).toEqual([]);
  });
});
