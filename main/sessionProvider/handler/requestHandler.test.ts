import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { PermissionOption } from '@agentclientprotocol/sdk';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import type { PermissionOptionKind } from '@/shared/acp/protocol';
import type { AcpRequestHandler } from '../types';
import type { ApprovalPrompt } from './handlerTypes';
import { PermissionRequests } from './permissionRequests';
import { createRequestHandler } from './requestHandler';
import { TerminalManager } from './terminalManager';

let root: string;
let cwd: string;
let handler: AcpRequestHandler;
let permissions: PermissionRequests;
let prompts: ApprovalPrompt[];
let events: MainEvent[];
let opened: string[];

beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'request-handler-'));
  cwd = path.join(root, 'project');
  mkdirSync(path.join(cwd, 'src'), { recursive: true });
  permissions = new PermissionRequests(() => false);
  prompts = [];
  events = [];
  opened = [];
  handler = createRequestHandler({
    permissions,
    getSessionId: (id) => (id === 'acp-1' ? 'host-1' : null),
    getSessionCwd: (id) => (id === 'acp-1' ? cwd : null),
    host: {
      runtime: { isPackaged: false },
      paths: { tavrinSkillsDir: () => root },
      fs: {
        writeFile: (file, bytes) => fs.writeFile(file, bytes),
        exists: async (file) => existsSync(file),
      },
      // Behaves like a program that runs until the document is closed.
      editor: { openFile: (file) => new Promise(() => opened.push(file)) },
      emit: (event) => events.push(event),
    },
    terminalManager: new TerminalManager(),
    onRequestApproval: (prompt) => prompts.push(prompt),
  });
});

afterEach(() => rmSync(root, { recursive: true, force: true }));

const option = (kind: PermissionOptionKind): PermissionOption => ({ kind, name: `Do ${kind}`, optionId: `id-${kind}` });
const ask = (sessionId: string, toolCallId: string, kinds: PermissionOptionKind[], content?: unknown[]) =>
  handler.onPermissionRequest(
    sessionId,
    { toolCallId, kind: 'execute', rawInput: { command: 'ls' }, content },
    kinds.map(option),
  );

describe('permission requests', () => {
  it.each<[PermissionOptionKind, PermissionOptionKind[], string]>([
    ['allow_once', ['allow_always', 'allow_once'], 'id-allow_once'],
    ['allow_once', ['reject_once', 'allow_always'], 'id-allow_always'],
    ['allow_always', ['reject_once'], 'id-reject_once'],
    ['reject_always', ['allow_once', 'reject_once'], 'id-reject_once'],
    ['reject_once', ['allow_once'], 'cancelled'],
  ])('answers "%s" with the closest of %j', async (chosen, offered, expected) => {
    const outcome = ask('acp-1', 't1', offered);
    permissions.answer('["acp-1","t1"]', chosen);
    expect(await outcome).toEqual(
      expected === 'cancelled' ? { outcome: 'cancelled' } : { outcome: 'selected', optionId: expected },
    );
    expect(permissions.localCount).toBe(0);
  });

  it('selects the option that the user chose, although another is of the same kind', async () => {
    const options = ['any', 'this'].map((optionId) => ({ ...option('allow_always'), optionId }));
    const outcome = handler.onPermissionRequest('acp-1', { toolCallId: 't1' }, options);
    permissions.answer('["acp-1","t1"]', 'allow_always', 'this');
    expect(await outcome).toEqual({ outcome: 'selected', optionId: 'this' });
  });

  it("shows each request with the agent's own labels, and keeps the sessions apart", async () => {
    const first = ask('acp-1', 't1', ['allow_once', 'reject_once']);
    const second = ask('acp-2', 't1', ['allow_once', 'reject_once']);
    expect(prompts).toEqual([
      {
        type: 'requestApproval',
        sessionId: 'host-1',
        toolCallId: 't1',
        approvalId: '["acp-1","t1"]',
        name: 'execute',
        args: { command: 'ls' },
        options: [
          { optionId: 'id-allow_once', kind: 'allow_once', label: 'Do allow_once' },
          { optionId: 'id-reject_once', kind: 'reject_once', label: 'Do reject_once' },
        ],
      },
      expect.objectContaining({ sessionId: null, approvalId: '["acp-2","t1"]' }),
    ]);
    permissions.answer('["acp-2","t1"]', 'allow_once');
    expect(await second).toMatchObject({ outcome: 'selected' });
    expect(permissions.localCount).toBe(1);
    permissions.cancelLocal();
    expect(await first).toEqual({ outcome: 'cancelled' });
  });

  it('shows the tool name of an MCP server that the agent offers directly', () => {
    const toolCall = { toolCallId: 't1', kind: 'other', title: 'delete_repository', rawInput: { id: 7 } };
    void handler.onPermissionRequest('acp-1', toolCall, [option('allow_once')]);
    expect(prompts).toMatchObject([{ name: 'delete_repository' }]);
  });

  it('includes the changes of an edit that has no arguments', () => {
    const diff = { path: 'a.ts', oldText: 'one', newText: 'two' };
    for (const rawInput of [undefined, { path: 'a.ts' }]) {
      const toolCall = { toolCallId: 't1', kind: 'edit', rawInput, content: [{ type: 'diff', ...diff }] };
      void handler.onPermissionRequest('acp-1', toolCall, [option('allow_once')]);
    }
    expect(prompts.map(({ args, diffs }) => [args, diffs])).toEqual([
      [{}, [diff]],
      [{ path: 'a.ts' }, undefined],
    ]);
  });

  it('uses one answer for a request that was sent twice', async () => {
    const outcomes = [ask('acp-1', 't1', ['allow_once']), ask('acp-1', 't1', ['allow_once'])];
    permissions.answer('["acp-1","t1"]', 'allow_once');
    expect(await Promise.all(outcomes)).toEqual(Array(2).fill({ outcome: 'selected', optionId: 'id-allow_once' }));
    expect(permissions.localCount).toBe(0);
  });

  it('cancels the requests of one session and groups them by subagent', async () => {
    const own = ask('acp-1', 't1', ['allow_once']);
    const child = ask('acp-1', 't2', ['allow_once'], [{ type: 'session', sessionId: 'child' }]);
    void ask('acp-2', 't3', ['allow_once']);
    expect(handler.cancelPermissionRequests('acp-1')).toEqual({
      toolCallIds: ['t1', 't2'],
      childToolCallIds: new Map([['child', ['t2']]]),
    });
    expect(await Promise.all([own, child])).toEqual(Array(2).fill({ outcome: 'cancelled' }));
    expect(handler.cancelPermissionRequests('acp-1').toolCallIds).toEqual([]);
    expect(permissions.localCount).toBe(1);
  });
});

describe('files', () => {
  it.each([
    [undefined, undefined, '\uFEFFone\ntwo\nthree'],
    [2, undefined, 'two\nthree'],
    [0, 1, '\uFEFFone'],
    [undefined, 0, ''],
    [9, 5, ''],
  ])('reads from line %s at most %s lines', async (line, limit, content) => {
    writeFileSync(path.join(cwd, 'a.txt'), '\uFEFFone\ntwo\nthree');
    expect(await handler.onReadFile('acp-1', 'a.txt', line, limit)).toEqual({ content });
  });

  it('keeps the special characters of a file in Windows-1252, which the agent may write back', async () => {
    writeFileSync(path.join(cwd, 'old.txt'), 'Fee\nGröße\n', 'latin1');
    expect(await handler.onReadFile('acp-1', 'old.txt', 2)).toEqual({ content: 'Größe\n' });
  });

  it.each([
    ['Shift-JIS', (text: string) => Buffer.concat([Buffer.from('8be08a7a', 'hex'), Buffer.from(text)])],
    ['UTF-16', (text: string) => Buffer.from(`\uFEFF金額${text}`, 'utf16le')],
    [
      'UTF-8 with a wrong byte',
      (text: string) =>
        Buffer.concat([Buffer.from('Größe für J'), Buffer.from([0xf6]), Buffer.from(`rg\n金額${text}`)]),
    ],
  ])('leaves a file in %s as it is, except for what the agent changes', async (_, encode) => {
    const file = path.join(cwd, 'old.c');
    writeFileSync(file, encode(' = 1'));
    const { content } = await handler.onReadFile('acp-1', 'old.c');
    await handler.onWriteFile('acp-1', 'old.c', content.replace('1', '2'));
    expect(readFileSync(file)).toEqual(encode(' = 2'));
  });

  it('keeps a wrong byte in a UTF-8 file even if the agent replaces the line breaks', async () => {
    const file = path.join(cwd, 'old.txt');
    const encode = (lineBreak: string) =>
      Buffer.concat([Buffer.from(`Größe${lineBreak}J`), Buffer.from([0xf6]), Buffer.from(`rg${lineBreak}end`)]);
    writeFileSync(file, encode('\r\n'));
    const { content } = await handler.onReadFile('acp-1', 'old.txt');
    await handler.onWriteFile('acp-1', 'old.txt', content.replaceAll('\r\n', '\n'));
    expect(readFileSync(file)).toEqual(encode('\n'));
  });

  it('refuses a character that the encoding of the file lacks', async () => {
    const text = 'Größe, « déjà\u00A0été »';
    writeFileSync(path.join(cwd, 'old.txt'), text, 'latin1');
    await handler.onWriteFile('acp-1', 'old.txt', `${text}: 3 €`);
    await expect(handler.onWriteFile('acp-1', 'old.txt', `${text} → 3 €`)).rejects.toThrow('“→” would damage it');
    expect(await handler.onReadFile('acp-1', 'old.txt')).toEqual({ content: `${text}: 3 €` });
  });

  it.each([
    ['GBK', Buffer.from('baaccbb0bcdbb8f1', 'hex')],
    ['Shift-JIS', Buffer.from('90c58d9e82cc8be08a7a82c6954b9776', 'hex')],
  ])('refuses a dash in %s, where its byte would be half a letter', async (_, letters) => {
    const file = path.join(cwd, 'tax.py');
    writeFileSync(file, letters);
    const { content } = await handler.onReadFile('acp-1', 'tax.py');
    await expect(handler.onWriteFile('acp-1', 'tax.py', `${content} — VAT`)).rejects.toThrow('“—” would damage it');
    await handler.onWriteFile('acp-1', 'tax.py', `${content} (VAT)`);
    expect(readFileSync(file)).toEqual(Buffer.concat([letters, Buffer.from(' (VAT)')]));
  });

  it('changes English text after a single letter in an old Ukrainian file', async () => {
    const file = path.join(cwd, 'notes.txt');
    // “дієслово і” in Windows-1251.
    const letters = Buffer.from('e4b3baf1ebeee2ee20b3', 'hex');
    writeFileSync(file, Buffer.concat([letters, Buffer.from(' so on')]));
    const { content } = await handler.onReadFile('acp-1', 'notes.txt');
    await handler.onWriteFile('acp-1', 'notes.txt', content.replace(' so on', ', later'));
    expect(readFileSync(file)).toEqual(Buffer.concat([letters, Buffer.from(', later')]));
  });

  it.each([
    ['web page', (name: string) => `<meta charset="${name}"><p>Größe`],
    ['XML file', (name: string) => `<?xml version="1.0" encoding="${name}"?><p>Größe</p>`],
    ['script', (name: string) => `#!/usr/bin/python\n# -*- coding: ${name} -*-\nprint("Größe")`],
  ])('refuses to declare that an old %s is in UTF-8 before it is', async (_, write) => {
    const file = path.join(cwd, 'old');
    writeFileSync(file, write('iso-8859-1'), 'latin1');
    await expect(handler.onWriteFile('acp-1', 'old', write('utf-8'))).rejects.toThrow('Convert the file first');
    writeFileSync(file, write('iso-8859-1'));
    await handler.onWriteFile('acp-1', 'old', write('utf-8'));
    expect(readFileSync(file, 'utf8')).toBe(write('utf-8'));
  });

  it('changes an old script in which UTF-8 is the encoding that a command uses', async () => {
    const script = (memory: string) => `rem Größe\njava -Xmx${memory} -Dfile.encoding=UTF-8 -jar app.jar`;
    writeFileSync(path.join(cwd, 'start.bat'), script('1g'), 'latin1');
    await handler.onWriteFile('acp-1', 'start.bat', script('2g'));
    expect(readFileSync(path.join(cwd, 'start.bat'), 'latin1')).toBe(script('2g'));
  });

  it('keeps the old text if the disk is full, even if the system reports that only after overwriting it', async () => {
    const file = path.join(cwd, 'notes');
    writeFileSync(file, 'old');
    vi.spyOn(fs, 'statfs').mockResolvedValueOnce({ blocks: 9, bavail: 0, bsize: 4096 } as never);
    await expect(handler.onWriteFile('acp-1', 'notes', 'new')).rejects.toThrow("Check that the disk isn't full");
    vi.spyOn(fs, 'writeFile').mockImplementationOnce(async () => {
      writeFileSync(file, 'new and long');
      throw new Error('EIO');
    });
    await expect(handler.onWriteFile('acp-1', 'notes', 'new and longer')).rejects.toThrow('EIO');
    expect(readFileSync(file, 'utf8')).toBe('old');
  });

  it('returns some lines of a file that is too large to be sent as a whole', async () => {
    const line = `${'a'.repeat(1023)}\n`;
    writeFileSync(path.join(cwd, 'large.log'), `${line.repeat(11 * 1024)}the last`);
    await expect(handler.onReadFile('acp-1', 'large.log')).rejects.toThrow('Read fewer lines at a time.');
    expect(await handler.onReadFile('acp-1', 'large.log', 11 * 1024, 2)).toEqual({ content: `${line}the last` });
    expect(await handler.onReadFile('acp-1', 'large.log', 65, 1)).toEqual({ content: line.trim() });
  });

  it('resolves a path with a leading slash in the project, unless it exists elsewhere on the machine', async () => {
    const elsewhere = path.join(root, 'elsewhere.md');
    await handler.onWriteFile('acp-1', '/src/new.ts', 'in the project');
    await handler.onWriteFile('acp-1', elsewhere, 'a new file outside');
    expect(readFileSync(path.join(cwd, 'src/new.ts'), 'utf8')).toBe('in the project');
    expect(readFileSync(elsewhere, 'utf8')).toBe('a new file outside');
    expect(await handler.onReadFile('acp-1', '/src/new.ts')).toEqual({ content: 'in the project' });
    expect(await handler.onReadFile('acp-1', elsewhere)).toEqual({ content: 'a new file outside' });
    expect(events).toEqual(Array(2).fill({ type: 'workspaceChanged', cwd }));
    await expect(handler.onReadFile('unbound', 'src/new.ts')).rejects.toThrow(
      'Failed to resolve file path: unbound was not found',
    );
  });

  it('leaves the files in the project\'s own folder "tmp" alone when the agent uses "/tmp"', async () => {
    const file = `/tmp/${path.basename(root)}.md`;
    mkdirSync(path.join(cwd, 'tmp'));
    writeFileSync(path.join(cwd, file), 'notes of the user');
    await expect(handler.onReadFile('acp-1', file)).rejects.toThrow('ENOENT');
    await handler.onWriteFile('acp-1', file, 'a message for git');
    expect(readFileSync(file, 'utf8')).toBe('a message for git');
    rmSync(file);
    expect(readFileSync(path.join(cwd, file), 'utf8')).toBe('notes of the user');
  });

  it('opens only documents that cannot be executed', async () => {
    symlinkSync('run.sh', path.join(cwd, 'list.txt'));
    for (const name of ['notes.MD', 'list.txt', 'run.sh', 'page.html', 'start.desktop', 'evil.command', 'Makefile']) {
      await handler.onWriteFile('acp-1', name, 'text');
    }
    expect(opened).toEqual([path.join(cwd, 'notes.MD')]);
  });
});

it("runs commands in the session's folder and reports their exit", async () => {
  const { terminalId } = await handler.onTerminalCreate('acp-1', 'pwd; exit 4', [], []);
  expect(await handler.onTerminalWaitForExit('acp-1', terminalId)).toEqual({ exitCode: 4 });
  const finished = { output: `${cwd}\n`, truncated: false, exitStatus: { exitCode: 4 } };
  expect(await handler.onTerminalOutput('acp-1', terminalId)).toEqual(finished);
  expect(await handler.onTerminalWaitForExit('acp-1', terminalId)).toEqual({ exitCode: 4 });
  handler.onTerminalRelease('acp-1', terminalId);
  expect(() => handler.onTerminalOutput('acp-1', terminalId)).toThrow(`Terminal ${terminalId} not found`);
  await expect(handler.onTerminalCreate('unbound', 'pwd', [], [])).rejects.toThrow(
    'Failed to create terminal: session unbound was not found',
  );
});
