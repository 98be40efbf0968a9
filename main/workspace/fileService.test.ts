import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { relativeToCwd, toAbsolutePath } from '@/shared/utils/filePaths';
import { FileService } from './fileService';

const tempDir = useTempDir();
const service = new FileService();
const MIB = 1024 * 1024;
const PNG = Buffer.from('89504e470d0a1a0a0000000d49484452000000010000000108060000001f15c489', 'hex');

let cwd = '';
beforeEach(() => {
  cwd = path.join(tempDir(), 'project');
  fs.mkdirSync(cwd);
});

const write = (name: string, content: string | Buffer) => fs.writeFileSync(path.join(cwd, name), content);

describe('the text of a file', () => {
  it.each([
    ['a source file whose extension also names a video', 'a.ts', 'let a = 1;', 'text/plain'],
    ['an empty file', 'empty.png', '', 'text/plain'],
    ['words that look like the signature of a picture', 'notes.txt', 'BM stands for benchmark', 'text/plain'],
    ['words that look like the signature of a program', 'MZ.md', 'MZ is the mark of a program', 'text/markdown'],
    ['a file of exactly the largest size', 'large.txt', 'x'.repeat(MIB), 'text/plain'],
    ['a character that is cut off at the end of the examined part', 'cut.txt', `${'x'.repeat(8191)}é`, 'text/plain'],
    ['a zero byte after the examined part', 'late.txt', `${'x'.repeat(8192)}\0`, 'text/plain'],
  ])('is served for %s', async (_case, name, content, mimeType) => {
    write(name, content);
    const size = Buffer.byteLength(content);
    expect(await service.readFile(cwd, name)).toEqual({ path: name, content, truncated: false, size, mimeType });
  });

  it.each([
    ['Windows-1252', 'windows.csv', Buffer.from('Größe;3,99 \x80', 'latin1'), 'text/csv'],
    ['UTF-16', 'utf16.csv', Buffer.from('\uFEFFGröße;3,99 €', 'utf16le'), 'text/csv'],
    ['big-endian UTF-16', 'utf16be', Buffer.from('\uFEFFGröße;3,99 €', 'utf16le').swap16(), 'text/plain'],
  ])('is decoded from %s, which spreadsheets write', async (_case, name, content, mimeType) => {
    write(name, content);
    expect(await service.readFile(cwd, name)).toMatchObject({ content: 'Größe;3,99 €', truncated: false, mimeType });
  });

  it('is decoded from Windows-1252 if its first special character comes late', async () => {
    const beginning = "The fee hasn't changed.\n".repeat(400);
    write('minutes.txt', Buffer.from(`${beginning}Größe: 3,99 \x80`, 'latin1'));
    expect(await service.readFile(cwd, 'minutes.txt')).toMatchObject({ content: `${beginning}Größe: 3,99 €` });
    write('place.txt', Buffer.from('Café', 'latin1'));
    expect(await service.readFile(cwd, 'place.txt')).toMatchObject({ content: 'Café' });
    // In UTF-8, the last two bytes would be another letter.
    write('quote.txt', Buffer.from('\x84Spaß\x93', 'latin1'));
    expect(await service.readFile(cwd, 'quote.txt')).toMatchObject({ content: '„Spaß“' });
  });

  it('is decoded from UTF-8 even if one of its characters is damaged', async () => {
    write('cut.log', Buffer.concat([Buffer.from('Größe 🎉').subarray(0, -1), Buffer.from('\nMünchen\n')]));
    expect(await service.readFile(cwd, 'cut.log')).toMatchObject({ content: 'Größe \uFFFD\nMünchen\n' });
    const author = Buffer.from('// J\xF6rg, 1998\n'.padEnd(9000), 'latin1');
    write('mixed.c', Buffer.concat([author, Buffer.from('Größe: 3 €')]));
    const { content } = await service.readFile(cwd, 'mixed.c');
    expect(content).toMatch(/^\/\/ J\uFFFDrg, 1998\n +Größe: 3 €$/);
    // Another program has already replaced this text's only special characters.
    write('replaced.txt', 'Gr\uFFFD\uFFFDe');
    expect(await service.readFile(cwd, 'replaced.txt')).toMatchObject({ content: 'Gr\uFFFD\uFFFDe' });
  });

  it.each([
    ['one byte too many', 'large.json', ' '.repeat(MIB + 1), 'application/json'],
    ['a zero byte', 'zero.txt', 'a\0b', 'application/octet-stream'],
    ['a picture under another name', 'picture.txt', PNG, 'image/png'],
    ['a PDF that looks like text', 'paper.txt', '%PDF-1.4\n', 'application/pdf'],
  ])('is not served for %s', async (_case, name, content, mimeType) => {
    write(name, content);
    const size = Buffer.byteLength(content);
    expect(await service.readFile(cwd, name)).toEqual({ path: name, content: null, truncated: true, size, mimeType });
  });

  it('includes the target of a link, even if it does not exist', async () => {
    write('a.txt', 'text');
    for (const target of ['a.txt', 'gone', '.']) fs.symlinkSync(target, path.join(cwd, `to ${target}`));
    expect(await service.readFile(cwd, 'to a.txt')).toMatchObject({ content: 'text', linkTarget: 'a.txt' });
    expect(await service.readFile(cwd, 'to gone')).toMatchObject({ content: null, size: 0, linkTarget: 'gone' });
    expect(await service.readFile(cwd, 'to .')).toMatchObject({ content: null, linkTarget: '.' });
  });

  it('is empty for anything that is not a file, and a pipe does not block', async () => {
    execFileSync('mkfifo', [path.join(cwd, 'pipe')]);
    expect(await service.readFile(cwd, 'gone.txt')).toMatchObject({ content: null, truncated: true, size: 0 });
    expect(await service.readFile(cwd, 'pipe')).toMatchObject({ content: null, truncated: true, mimeType: null });
    expect(await service.readFile(cwd, '.')).toMatchObject({ content: null, truncated: true, mimeType: null });
  });
});

describe('a path', () => {
  it('never leaves the folder if it is relative', async () => {
    fs.writeFileSync(path.join(tempDir(), 'secret.png'), PNG);
    const outside = '../secret.png';
    await expect(service.readFile(cwd, outside)).rejects.toThrow(`Path traversal blocked: ${outside} escapes ${cwd}`);
    expect(await service.listDir(cwd, '..')).toEqual([]);
    expect(await service.readImage(cwd, outside)).toEqual({ dataUrl: null });
    expect(await service.readPdf(cwd, outside)).toEqual({ base64: null, mimeType: null });
  });

  it('is accepted if it is absolute, starts at the home folder, or only seems to lead out of the folder', async () => {
    fs.writeFileSync(path.join(tempDir(), 'outside.txt'), 'outside');
    write('..data', 'inside');
    vi.spyOn(os, 'homedir').mockReturnValue(tempDir());
    for (const file of [path.join(tempDir(), 'outside.txt'), '~/outside.txt'])
      expect(await service.readFile(cwd, file)).toMatchObject({ path: file, content: 'outside' });
    expect(await service.readFile(cwd, '..data')).toMatchObject({ content: 'inside' });
    vi.restoreAllMocks();
  });
});

it('lists folders first, in the order of a file manager, and links by the type of their target', async () => {
  fs.mkdirSync(path.join(cwd, 'z/inner'), { recursive: true });
  for (const name of ['b.txt', 'C10.md', 'C9.md', 'A.md']) write(name, 'text');
  fs.symlinkSync('z', path.join(cwd, 'linked'));
  fs.symlinkSync('nowhere', path.join(cwd, 'dangling'));
  execFileSync('mkfifo', [path.join(cwd, 'pipe')]);
  const entry = (name: string, type: 'dir' | 'file', size = 0) => ({ path: name, name, type, size });
  expect(await service.listDir(cwd)).toEqual([
    entry('linked', 'dir'),
    entry('z', 'dir'),
    entry('A.md', 'file', 4),
    entry('b.txt', 'file', 4),
    entry('C9.md', 'file', 4),
    entry('C10.md', 'file', 4),
    entry('dangling', 'file'),
  ]);
  expect(await service.listDir(cwd, 'z')).toEqual([{ path: 'z/inner', name: 'inner', type: 'dir', size: 0 }]);
  expect(await service.listDir(cwd, 'gone')).toEqual([]);
});

it('leaves time for other work while it lists a large folder', async () => {
  for (let count = 0; count < 1000; count++) write(`${count}`, '');
  const { stat } = fs.promises;
  let running = 0;
  let most = 0;
  const stats = vi.spyOn(fs.promises, 'stat').mockImplementation((file) => {
    most = Math.max(most, ++running);
    return stat(file).finally(() => running--);
  });
  expect(await service.listDir(cwd)).toHaveLength(1000);
  stats.mockRestore();
  expect(most).toBeGreaterThan(0);
  expect(most).toBeLessThan(1000);
});

it("never mistakes a file's name for the home folder, even if it is called $HOME", async () => {
  vi.spyOn(os, 'homedir').mockReturnValue(tempDir());
  fs.mkdirSync(path.join(cwd, '~/$HOME'), { recursive: true });
  write('$HOME', 'file');
  write('~/$HOME/a.txt', 'text');
  const [folder, file] = await service.listDir(cwd);
  expect(await service.readFile(cwd, file!.path)).toMatchObject({ content: 'file' });
  expect(toAbsolutePath(cwd, file!.path)).toBe(path.join(cwd, '$HOME'));
  const [inner] = await service.listDir(cwd, folder!.path);
  const [text] = await service.listDir(cwd, inner!.path);
  expect(await service.readFile(cwd, text!.path)).toMatchObject({ content: 'text' });
  expect(relativeToCwd(cwd, path.join(cwd, '~/$HOME/a.txt'))).toBe(text!.path);
  vi.restoreAllMocks();
});

it('returns pictures and documents by their content or name', async () => {
  write('picture', PNG);
  write('fake.png', 'no picture');
  write('paper.bin', '%PDF-1.4\n');
  write('notes.txt', 'notes');
  write('huge.pdf', Buffer.alloc(10 * MIB + 1));
  const base64 = PNG.toString('base64');
  expect(await service.readImage(cwd, 'picture')).toEqual({ dataUrl: `data:image/png;base64,${base64}` });
  expect(await service.readImage(cwd, 'fake.png')).toEqual({ dataUrl: null });
  expect(await service.readPdf(cwd, 'paper.bin')).toEqual({
    base64: Buffer.from('%PDF-1.4\n').toString('base64'),
    mimeType: 'application/pdf',
  });
  expect(await service.readPdf(cwd, 'notes.txt')).toEqual({ base64: null, mimeType: 'text/plain' });
  expect(await service.readPdf(cwd, 'huge.pdf')).toEqual({ base64: null, mimeType: null });
});
