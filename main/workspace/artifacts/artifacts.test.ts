import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { MainEventOf } from '@/bridge/events';
import { useTempDir } from '@/test/support/tempDir';
import { ArtifactService, READ_BYTE_LIMIT } from './artifactService';
import { ArtifactWatches } from './artifactWatches';

// Real folders, and the system's own watch of them.
const dir = useTempDir();
let root: string;
let artifacts: ArtifactService;

beforeEach(() => {
  root = path.join(dir(), 'artifacts', 'project', 'session');
  artifacts = new ArtifactService(path.join(dir(), 'artifacts'));
});

/** `age` is in seconds. */
function write(name: string, content: string | Buffer = name, age = 0): string {
  const file = path.join(root, name);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, content);
  if (age) fs.utimesSync(file, 1_800_000_000 - age, 1_800_000_000 - age);
  return file;
}

describe('the list', () => {
  it('lists pages, style sheets and notes, newest first, and files of the same age by their distance from the top', async () => {
    write('site/PAGE.HTM', '', 5);
    write('style.css', '', 5);
    write('index.html', '', 9);
    write('notes.md', '', 1);
    for (const other of ['logo.png', 'README', 'node_modules/a/index.html', 'site/out/a.html', 'e2e/a.md'])
      write(other);
    fs.symlinkSync(path.join(root, 'site'), path.join(root, 'link'));
    fs.symlinkSync(path.join(root, 'notes.md'), path.join(root, 'link.md'));
    const list = await artifacts.listArtifacts(root);
    expect(list.map(({ name, kind }) => `${name} ${kind}`)).toEqual([
      'notes.md md',
      'style.css css',
      'site/PAGE.HTM html',
      'index.html html',
    ]);
    expect(list[2]?.path).toBe(path.join(root, 'site', 'PAGE.HTM'));
    expect(await artifacts.listArtifacts('')).toEqual([]);
    expect(await artifacts.listArtifacts(path.join(root, 'missing'))).toEqual([]);
  });
});

describe('reading', () => {
  it('returns text and pictures up to the size limit', async () => {
    expect(await artifacts.readArtifact(write('a.md', 'Grüße'))).toBe('Grüße');
    expect(await artifacts.readArtifactBinary(write('A.JPG', 'abc'))).toEqual({ data: 'YWJj', mimeType: 'image/jpeg' });
    expect((await artifacts.readArtifactBinary(write('a.woff2'))).mimeType).toBe('application/octet-stream');
    expect(await artifacts.readArtifact(write('full.html', Buffer.alloc(READ_BYTE_LIMIT, 'x')))).toHaveLength(5242880);
    const large = write('large.html', Buffer.alloc(READ_BYTE_LIMIT + 1));
    await expect(artifacts.readArtifact(large)).rejects.toThrow(`Artifact exceeds 5242880 bytes: ${large}`);
    await expect(artifacts.readArtifact(path.join(root, 'gone.md'))).rejects.toThrow('ENOENT');
  });

  it('never returns a file from outside the folder, whatever path leads to it', async () => {
    write('a.md');
    const secret = path.join(dir(), 'secret');
    fs.writeFileSync(secret, 'key');
    const link = path.join(root, 'logo.png');
    fs.symlinkSync(secret, link);
    fs.symlinkSync(dir(), path.join(root, 'up'));
    fs.symlinkSync(path.join(root, 'a.md'), path.join(root, 'inside.md'));
    for (const file of [root, secret, link, path.join(root, 'up', 'secret'), `${root}/../../../secret`]) {
      await expect(artifacts.readArtifact(file)).rejects.toThrow(`Artifact path is not a file: ${file}`);
      await expect(artifacts.readArtifactBinary(file)).rejects.toThrow(`Artifact path is not a file: ${file}`);
    }
    expect(await artifacts.readArtifact(path.join(root, 'inside.md'))).toBe('a.md');
  });
});

describe('a watch', () => {
  let reports: MainEventOf<'artifactChanged'>[];
  let watches: ArtifactWatches;

  beforeEach(() => {
    reports = [];
    watches = new ArtifactWatches(artifacts, (event) => {
      if (event.type === 'artifactChanged') reports.push(event);
    });
  });
  afterEach(() => watches.stop());

  const names = () => reports.at(-1)?.artifacts.map(({ name }) => name) ?? [];
  const preview = () => reports.at(-1)?.preview?.content;

  it('follows pages through replacements, new folders, and the deletion of the whole folder', async () => {
    await watches.watch(root, 's');
    expect(reports).toEqual([{ type: 'artifactChanged', artifacts: [], preview: null, sessionId: 's' }]);
    write('index.html', 'one');
    await expect.poll(preview).toBe('one');
    for (const text of ['two', 'three']) {
      fs.renameSync(write('next', text), path.join(root, 'index.html'));
      await expect.poll(preview).toBe(text);
    }
    write('index.html', 'four');
    await expect.poll(preview).toBe('four');

    // A tree that is created all at once. The next file is written after the first was reported.
    write('a/b/c/notes.md');
    await expect.poll(names).toContain('a/b/c/notes.md');
    write('a/b/c/more.md');
    await expect.poll(names).toContain('a/b/c/more.md');

    // Another folder with a known name.
    fs.renameSync(path.join(root, 'a'), path.join(dir(), 'away'));
    write('a/b/new.md');
    await expect.poll(names).toEqual(['a/b/new.md', 'index.html']);
    write('a/b/newer.md');
    await expect.poll(names).toContain('a/b/newer.md');

    fs.rmSync(root, { recursive: true });
    await expect.poll(names).toEqual([]);
    write('index.html', 'again');
    await expect.poll(preview).toBe('again');
    write('index.html', 'and again');
    await expect.poll(preview).toBe('and again');
  });

  it('still lists the other artifacts if a page is too large to read', async () => {
    write('index.html', Buffer.alloc(READ_BYTE_LIMIT + 1));
    write('notes.md');
    await watches.watch(root, 's');
    expect(names()).toHaveLength(2);
    expect(reports[0]?.preview).toBeNull();
  });

  it('exists once per session, and reports nothing after it was stopped', async () => {
    write('index.html');
    const first = watches.watch(root, 's');
    const second = watches.watch(root, 's');
    const other = watches.watch(path.join(dir(), 'artifacts', 'other'), 'other');
    watches.stop({ sessionId: 'other' });
    await Promise.all([first, second, other]);
    expect(reports.map(({ sessionId }) => sessionId)).toEqual(['s']);
  });
});
