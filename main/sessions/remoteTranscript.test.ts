import { execFile } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { registerLogSink } from '@/main/core/logging';
import { useTempDir } from '@/test/support/tempDir';
import { encodeCwdDir } from './harnessLog';
import { makeRemoteSessionTranscriptReader, type RemoteExec } from './remoteTranscript';

const home = useTempDir();
/**
 * The quote, the dollar sign and the spaces would break the script if the folder were pasted into
 * it rather than passed as an argument.
 */
const CWD = "/home/ana/it's $HOME here";

/** Runs the command locally in its own home directory, which is also first in the PATH. */
const shell: RemoteExec = {
  exec: (_workspaceId, [program, ...args]) =>
    new Promise((resolve) => {
      const child = execFile(
        program!,
        args,
        { env: { PATH: `${home()}:${process.env.PATH}`, HOME: home() } },
        (_error, stdout, stderr) => resolve({ exitCode: child.exitCode ?? undefined, stdout, stderr }),
      );
    }),
};

function writeLog(name: string, ...texts: string[]): void {
  const dir = path.join(home(), '.config/vexel/harness/sessions', encodeCwdDir(CWD));
  fs.mkdirSync(dir, { recursive: true });
  const lines = texts.map((text, index) => {
    // Each line is a second older than the one before, so the expected result shows that messages
    // keep the file's order.
    const timestamp = new Date(Date.UTC(2025, 0, 1) - index * 1000).toISOString();
    return JSON.stringify({ type: 'message', timestamp, message: { role: 'user', content: [{ type: 'text', text }] } });
  });
  fs.writeFileSync(path.join(dir, name), `${lines.join('\n')}\n`);
}

const read = async (id: string, exec = shell) => {
  const parsed = await makeRemoteSessionTranscriptReader(exec, 'harbour').read(CWD, id);
  return parsed && parsed.messages.map(({ content }) => content);
};

it('finds the log of a session by its folder and id', async () => {
  writeLog('2025_other.jsonl', 'not this one');
  writeLog('2025_a-b.jsonl', 'first', 'second');
  expect(await read('a-b')).toEqual(['first', 'second']);
  // `2025_a-b.jsonl` ends in `-b.jsonl`, but the script needs `_b.jsonl` or exactly `b.jsonl`.
  expect(await read('b')).toBeNull();
});

it('returns null for a log that cannot be read', async () => {
  expect(await read('none')).toBeNull();
  expect(await read('a', { exec: () => Promise.reject(new Error('unreachable')) })).toBeNull();
  // Without an exit code the output counts as cut off and is never parsed.
  expect(await read('a', { exec: async () => ({ stdout: '{"type":', stderr: '' }) })).toBeNull();
});

it('logs why a workspace could not print the log, but not the name of the folder', async () => {
  const logged = vi.fn();
  onTestFinished(registerLogSink(logged));
  writeLog('a.jsonl', 'unreadable');
  // Shadows the system's `cat`, because the home directory comes first in the PATH.
  fs.writeFileSync(path.join(home(), 'cat'), '#!/bin/sh\necho "cat: $1: Permission denied" >&2\nexit 1\n', {
    mode: 0o700,
  });
  expect(await read('a')).toBeNull();
  expect(logged).toHaveBeenCalledWith(
    expect.objectContaining({ exitCode: 1, stderr: 'cat: ./a.jsonl: Permission denied\n' }),
  );
});
