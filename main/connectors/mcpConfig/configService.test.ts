import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { HarnessMcpChange } from '@/shared/mcp/config';
import { useTempDir } from '@/test/support/tempDir';
import { createHarnessMcpConfigService, type HarnessMcpConfigService } from './configService';

const dir = useTempDir();
const file = () => path.join(dir(), 'harness', 'mcp.json');
const olderFile = () => path.join(dir(), 'connectors.json');
let service: HarnessMcpConfigService;

beforeEach(() => {
  const revealPath = async () => {};
  service = createHarnessMcpConfigService({ filePath: file(), connectorsFilePath: olderFile(), revealPath });
});
afterEach(() => vi.restoreAllMocks());

function write(content: unknown, to = file()): void {
  fs.mkdirSync(path.dirname(to), { recursive: true });
  fs.writeFileSync(to, typeof content === 'string' ? content : JSON.stringify(content), { mode: 0o644 });
}
const text = () => fs.readFileSync(file(), 'utf8');
const beside = () => fs.readdirSync(path.dirname(file()));

/** Also accepts changes that the types forbid. */
async function apply(...changes: object[]) {
  const { revision } = await service.getConfig();
  return service.applyChanges({ baseRevision: revision, changes: changes as HarnessMcpChange[] });
}
const add = (id: string, server: unknown = { command: 'run' }) => ({ op: 'add', id, server });
const set = (replacement: string) => ({ hasStoredValue: false, replacement });
const cleared = { hasStoredValue: true, clear: true };

describe('reading', () => {
  it('shows which secrets are stored without revealing them, whatever the entry looks like', async () => {
    write({
      imports: 'cursor',
      settings: null,
      'mcp-servers': { older: { command: 'run', env: { A: 'secret' } } },
      mcpServers: {
        local: { command: 'run', env: { A: 'secret', B: '', PORT: 3000 }, note: 'mine' },
        remote: { url: 'u', headers: ['secret'], bearerToken: 'secret', oauth: { scope: 's', clientSecret: 'secret' } },
        both: { command: 'run', url: 'u', bearerToken: { value: 'secret' }, oauth: 'secret' },
        blank: { command: '', oauth: false },
        text: 'secret',
      },
    });
    const [stored, empty] = [{ hasStoredValue: true }, { hasStoredValue: false }];
    expect(await service.getConfig()).toEqual({
      revision: expect.stringMatching(/^[\da-f]{64}$/),
      filePath: file(),
      settings: null,
      servers: [
        {
          id: 'local',
          kind: 'stdio',
          server: { command: 'run', env: {}, note: 'mine' },
          env: [
            { name: 'A', ...stored },
            { name: 'B', ...empty },
            { name: 'PORT', ...empty },
          ],
        },
        {
          id: 'remote',
          kind: 'url',
          server: { url: 'u', headers: {}, bearerToken: '', oauth: { scope: 's', clientSecret: '' } },
          headers: [{ name: '(malformed)', ...empty }],
          bearerToken: stored,
          oauthClientSecret: stored,
        },
        {
          id: 'both',
          kind: 'unsupported',
          server: { command: 'run', url: 'u', bearerToken: '', oauth: {} },
          bearerToken: empty,
          oauthClientSecret: empty,
        },
        { id: 'blank', kind: 'unsupported', server: { command: '', oauth: false } },
        { id: 'text', kind: 'unsupported', server: {} },
      ],
    });
  });

  it.each([
    ['', 'malformed JSON: Unexpected end of JSON input'],
    ['\uFEFF{}', 'malformed JSON: The file starts with a byte-order mark'],
    ['{\n  "a": "x",\n  "bearerToken": sk-secret\n}', 'malformed JSON: Unexpected character at line 3, column 18'],
    ['sk-secret at position 1', 'malformed JSON: Unexpected character at line 1, column 1'],
    ['undefined', 'malformed JSON: Unexpected character at line 1, column 1'],
    ['{\n  “a”: 1}', 'malformed JSON: Typographic quotation mark instead of a straight one at line 2, column 3'],
    ['{"a": “sk-secret”}', 'malformed JSON: Typographic quotation mark instead of a straight one at line 1, column 7'],
    ['{\n\u00a0 "a": 1}', 'malformed JSON: Special space instead of an ordinary one at line 2, column 1'],
    ['{"a": 1, // sk-secret\n}', 'malformed JSON: Comment, which JSON does not allow, at line 1, column 10'],
    ['{"a": "sk-secret",\n}', 'malformed JSON: Expected double-quoted property name at line 2, column 1'],
    ['[]', 'config root is not a JSON object'],
    ['{"mcpServers": null, "mcp-servers": {}}', '`mcpServers` is not a JSON object'],
    ['{"mcp-servers": []}', '`mcp-servers` is not a JSON object'],
    ['{"servers": {"a": {"command": "run"}}}', 'the servers must be inside `mcpServers`'],
    ['{"a": {"url": "u"}}', 'the servers must be inside `mcpServers`'],
  ])('reports what is wrong with %j without quoting it, and keeps the file unchanged', async (content, error) => {
    write(content);
    expect(await service.getConfig()).toEqual({ revision: expect.any(String), filePath: file(), servers: [], error });
    expect(await apply(add('a'))).toEqual({ status: 'error', error });
    expect([beside(), text()]).toEqual([['mcp.json'], content]);
  });

  it('reads the last of two members with the same name, but never deletes the first one', async () => {
    const content = `{
      "mcpServers": { "old": { "command": "run", "env": { "KEY": "\\"KEY\\": {" } } },
      "mcpServers": { "new": { "command": "run", "env": { "KEY": "mcpServers" } } }
    }`;
    write(content);
    const error = expect.stringMatching(/^"mcpServers" occurs twice, on lines 2 and 3\./);
    expect(await service.getConfig()).toMatchObject({ servers: [{ id: 'new' }], error });
    expect(await apply(add('a'))).toEqual({ status: 'error', error });
    expect(text()).toBe(content);
  });

  it.each([
    ['{"mcpServers": {"a": {"command": "run", "env": {"A": "1"}, "env": {"B": "2"}}}}', 'error'],
    [
      '{"//": "comment", "//": "another", "mcpServers": {"//": "work", "b": {"command": "run"}, "//": "home"}}',
      'applied',
    ],
  ])('recognises a repeated object, but not a repeated comment: %s', async (content, status) => {
    write(content);
    expect(await apply(add('c'))).toMatchObject({ status });
  });

  it('rejects if the file cannot be read, and reports that when changes are applied', async () => {
    fs.mkdirSync(file(), { recursive: true });
    await expect(service.getConfig()).rejects.toThrow('EISDIR');
    expect(await service.applyChanges({ baseRevision: null, changes: [] })).toEqual({
      status: 'error',
      error: expect.stringMatching(/^failed to read config: EISDIR/),
    });
  });

  it('accepts ids that are also names of inherited members', async () => {
    write('{"mcpServers": {"__proto__": {"command": "a", "env": {"__proto__": "v"}}, "constructor": {"url": "b"}}}');
    expect(await service.getRawServer('toString')).toBeUndefined();
    expect(await apply({ op: 'update', id: 'valueOf', server: { url: 'c' } })).toMatchObject({ status: 'error' });
    expect(await apply(add('toString'))).toMatchObject({
      view: { servers: [{ id: '__proto__', env: [{ name: '__proto__' }] }, { id: 'constructor' }, { id: 'toString' }] },
    });
    expect(await service.getRawServer('constructor')).toEqual({ url: 'b' });
  });
});

describe('changing', () => {
  it.each<[object, string | RegExp]>([
    [add(''), 'invalid id: must be a non-empty, non-reserved string'],
    [add('😀'.repeat(129)), /^invalid id/],
    [{ op: 'remove', id: 'constructor' }, /^invalid id/],
    [add('b', []), 'server must be an object'],
    [add('b', { command: 'run', prototype: 1 }), 'reserved server field name: prototype'],
    [add('b', { command: 'run', env: { A: 1 } }), 'env.A must be a string'],
    [add('b', { command: 'run', env: JSON.parse('{"A": 1, "__proto__": ""}') }), 'reserved env key: __proto__'],
    [add('b', { url: 'u', headers: 'h' }), 'headers must be an object of string entries'],
    [add('b', { url: '', idleTimeout: -1 }), /^invalid server entry: url: .+; idleTimeout: /],
    [add('b', { command: 'run', url: 'u' }), /^server entry must have exactly one of `command` \(stdio\) or `url`/],
    [{ ...add('b'), headers: [{ name: '__proto__', ...set('v') }] }, 'invalid header entry name: __proto__'],
    [add('a'), 'server id already exists: a'],
    [{ op: 'update', id: 'b', server: { command: 'run' } }, 'server id does not exist: b'],
  ])('writes none of the changes if one is %j', async (change, error) => {
    expect(await apply(add('a'), change)).toEqual({
      status: 'error',
      error: typeof error === 'string' ? error : expect.stringMatching(error),
    });
    expect(fs.readdirSync(dir())).toEqual([]);
  });

  it('creates the file with the secrets from both the new entry and its patches', async () => {
    const change = { ...add('ü', { command: 'run', env: { A: 'a' } }), env: [{ name: 'B', ...set('b') }] };
    expect(await apply(change)).toEqual({ status: 'applied', view: await service.getConfig() });
    expect(text()).toBe(JSON.stringify({ mcpServers: { ü: { command: 'run', env: { A: 'a', B: 'b' } } } }, null, 2));
  });

  it('keeps the rest of the document, its order and the older name of the map', async () => {
    const server = { command: 'run' };
    write({ before: 1, 'mcp-servers': { a: { ...server, env: { A: 'a' } }, b: server, odd: 7 }, after: [null] });
    await apply({ op: 'remove', id: 'a' }, add('a'), { op: 'update', id: 'b', server }, { op: 'remove', id: 'none' });
    const expected = { before: 1, 'mcp-servers': { b: server, odd: 7, a: server }, after: [null] };
    expect(text()).toBe(JSON.stringify(expected, null, 2));
  });

  it('keeps every number as it was written', async () => {
    const numbers = '"ids": [123456789012345678, -1.50, 2e400, 0, "\\\\", "\\"98765432109876543210"]';
    write(`{"mcpServers": {"a": {"command": "run", ${numbers}}}, ${numbers}}`);
    expect(await apply({ op: 'update', id: 'a', server: { command: 'stop' } })).toMatchObject({ status: 'applied' });
    const compact = (json: string) => json.replace(/\s/g, '');
    expect(compact(text())).toBe(compact(`{"mcpServers": {"a": {${numbers}, "command": "stop"}}, ${numbers}}`));
  });

  const local = { command: 'run' };
  const remote = { url: 'u' };
  const signIns = { bearerToken: 't', bearerTokenEnv: 'T', oauth: { clientSecret: 's' } };
  it.each<[string, object, object, object]>([
    [
      'removes the managed keys that it omits, and keeps all others',
      { ...local, cwd: '/', type: 'stdio', note: 'old' },
      { server: { ...local, debug: true, note: 'new' } },
      { ...local, debug: true, type: 'stdio', note: 'new' },
    ],
    [
      "ignores the entry's own secrets",
      { ...remote, headers: { H: 'h' }, bearerToken: 't', oauth: { clientSecret: 's' } },
      { server: { ...remote, headers: { X: 'x' }, bearerToken: '', oauth: { clientSecret: '' } } },
      { ...remote, headers: { H: 'h' }, bearerToken: 't', oauth: { clientSecret: 's' } },
    ],
    [
      'changes only the named values, even next to one that is not a string',
      { ...local, env: { A: 'a', B: 'b', C: 'c', PORT: 3000 } },
      {
        server: local,
        env: [
          { name: 'A', ...set('x'), ...cleared },
          { name: 'B', ...set('') },
          { name: 'NEW', hasStoredValue: true },
        ],
      },
      { ...local, env: { B: '', C: 'c', PORT: 3000 } },
    ],
    [
      'removes all cleared secrets',
      { ...remote, headers: { H: 'h' }, bearerToken: 't', oauth: { clientSecret: 's' } },
      { server: remote, headers: [{ name: 'H', ...cleared }], bearerToken: cleared, oauthClientSecret: cleared },
      remote,
    ],
    [
      'replaces the OAuth settings but keeps the stored secret',
      { ...remote, oauth: { clientId: 'id', scope: 'old', clientSecret: 's', audience: 'a' } },
      { server: { ...remote, oauth: { scope: 'new' } } },
      { ...remote, oauth: { scope: 'new', clientSecret: 's', audience: 'a' } },
    ],
    [
      'to a bearer token removes OAuth',
      { ...remote, ...signIns },
      { server: { ...remote, auth: 'bearer' }, bearerToken: set('new') },
      { ...remote, auth: 'bearer', bearerToken: 'new' },
    ],
    [
      'to OAuth removes the bearer token',
      { ...remote, bearerToken: 't' },
      { server: { ...remote, auth: 'oauth', bearerTokenEnv: 'T' }, oauthClientSecret: set('new') },
      { ...remote, auth: 'oauth', oauth: { clientSecret: 'new' } },
    ],
    [
      'to no sign-in removes both',
      { ...remote, ...signIns },
      { server: { ...remote, auth: false, oauth: false } },
      { ...remote, auth: false, oauth: false },
    ],
    [
      'to a local process removes the members of a URL server',
      { ...remote, ...signIns, headers: { H: 'h' } },
      { server: { ...local, auth: 'oauth' }, bearerToken: set('new') },
      local,
    ],
    ['to a URL removes the environment', { ...local, env: { A: 'a' } }, { server: remote }, remote],
  ])('an update %s', async (_name, stored, change, expected) => {
    write({ mcpServers: { a: stored } });
    expect(await apply({ op: 'update', id: 'a', ...change })).toMatchObject({ status: 'applied' });
    expect(await service.getRawServer('a')).toStrictEqual(expected);
  });
});

describe('writing', () => {
  it('applies only the first of two changes to the same revision', async () => {
    const on = (id: string) => service.applyChanges({ baseRevision: null, changes: [add(id) as HarnessMcpChange] });
    const [first, second] = await Promise.all([on('a'), on('b')]);
    const view = await service.getConfig();
    expect(view.servers.map(({ id }) => id)).toEqual(['a']);
    expect([first, second]).toEqual([
      { status: 'applied', view },
      { status: 'conflict', view },
    ]);
  });

  it('reports a conflict if another program writes just before the rename', async () => {
    write('{}');
    vi.spyOn(fs.promises, 'chmod').mockImplementationOnce(async () => write('{ }'));
    expect(await apply(add('a'))).toEqual({ status: 'conflict', view: await service.getConfig() });
    expect([beside(), text()]).toEqual([['mcp.json'], '{ }']);
  });

  it('leaves no copy of the secrets behind if it fails', async () => {
    write('{}');
    vi.spyOn(fs.promises, 'rename').mockRejectedValueOnce(new Error('read-only'));
    expect(await apply(add('a'))).toEqual({ status: 'error', error: 'failed to write config: read-only' });
    expect([beside(), text()]).toEqual([['mcp.json'], '{}']);
  });

  it.each([true, false])('makes the file private, and keeps a link (its target exists: %s)', async (exists) => {
    const target = path.join(dir(), 'dotfiles', 'mcp.json');
    if (exists) write('{}', target);
    fs.mkdirSync(path.dirname(file()));
    fs.symlinkSync('../dotfiles/mcp.json', file());
    expect(await apply(add('a'))).toMatchObject({ status: 'applied', view: { servers: [{ id: 'a' }] } });
    expect(fs.lstatSync(file()).isSymbolicLink()).toBe(true);
    expect(fs.statSync(target).mode & 0o777).toBe(0o600);
  });
});

it('offers the usable servers of the legacy connectors file, without their secrets', async () => {
  expect(await service.detectLegacyMcpConnectors()).toEqual([]);
  const older = {
    x: { type: 'mcp-stdio', command: 'run', args: ['-v', 1, null], env: { K: 'secret', E: '' }, enabled: true },
    y: { type: 'mcp-sse', url: 'u', headers: { H: 'secret', N: 1 }, command: 'run' },
    blank: { type: 'mcp-stdio', command: '' },
    other: { type: 'webhook', url: 'u' },
    nothing: null,
  };
  write(older, olderFile());
  expect(await service.detectLegacyMcpConnectors()).toEqual([
    {
      id: 'x',
      originalType: 'mcp-stdio',
      kind: 'stdio',
      server: { command: 'run', args: ['-v'] },
      env: [
        { name: 'K', hasStoredValue: true },
        { name: 'E', hasStoredValue: false },
      ],
      unknownFields: ['enabled', 'args[number]', 'args[object]'],
    },
    { id: 'y', originalType: 'mcp-sse', kind: 'url', server: { url: 'u' }, unknownFields: ['command'] },
  ]);
  write('{"x":', olderFile());
  expect(await service.detectLegacyMcpConnectors()).toEqual([]);
});

it('lists skills up to three levels deep next to the file, except nested, hidden and linked ones', async () => {
  const inSkills = (name: string) => path.join(dir(), 'harness', 'skills', name);
  expect(await service.listInstalledSkillNames()).toEqual([]);
  for (const skill of ['a', 'a/inner', 'Z', 'x/y/c', 'x/y/z/deep', '.hidden', 'linked/s', 'y/s']) {
    write('', inSkills(`${skill}/SKILL.md`));
  }
  fs.symlinkSync(inSkills('a/SKILL.md'), inSkills('linked/SKILL.md'));
  fs.symlinkSync(inSkills('a'), inSkills('alias'));
  expect(await service.listInstalledSkillNames()).toEqual(['Z', 'a', 's', 'c', 's']);
});
