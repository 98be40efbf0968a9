/*
 * Calls the request handlers of the page's scheme and the session file scheme directly, without a
 * shell. Three of the tests build real files and links in a temporary folder, pass a root in it to
 * the handler, and compare the answers. The policies are compared with the exported constants, so
 * a few directives are also spelled out here to catch a change to the constant itself.
 */
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { ARTIFACT_FRAME_PATH } from '@/shared/constants/schemes';
import { useTempDir } from '@/test/support/tempDir';
import { appRendererUrl, ARTIFACT_FRAME_CSP, DEV_CSP, handleAppRequest, PROD_CSP, withDevPolicy } from './appScheme';
import { handleVexelFileRequest, VEXEL_FILE_CSP } from './sessionFileScheme';

const dir = useTempDir();
afterEach(() => vi.unstubAllEnvs());

it('serves the page, but nothing outside its folder', async () => {
  const root = path.join(dir(), 'ui');
  fs.mkdirSync(root);
  fs.writeFileSync(path.join(root, 'index.html'), '<html>');
  fs.writeFileSync(path.join(root, 'a font.WOFF2'), 'font');
  // This path begins with the same characters as the root, so a prefix check without the separator
  // after `ui` would accept it.
  fs.mkdirSync(`${root}-secret`);
  fs.writeFileSync(path.join(`${root}-secret`, 'key'), 'x');
  const page = await handleAppRequest('vexel://app/', root);
  expect(page).toMatchObject({
    status: 200,
    headers: { 'content-type': 'text/html', 'content-security-policy': PROD_CSP, 'document-policy': 'js-profiling' },
  });
  expect((await handleAppRequest('vexel://app/a%20font.WOFF2?x', root)).headers['content-type']).toBe('font/woff2');
  // The first address has no file. The second keeps its `..` through URL parsing because the
  // slashes are encoded, and leaves the root once decoded. `%zz` can't be decoded, and `%00`
  // becomes a null character.
  for (const url of ['missing.js', '..%2Fui-secret%2Fkey', '%zz', 'a%00b']) {
    expect(await handleAppRequest(`vexel://app/${url}`, root)).toMatchObject({ status: 404, body: 'Not found' });
  }
  expect(appRendererUrl({ e2e: '1 2' })).toBe('vexel://app/index.html?e2e=1+2');
});

it('allows no inline scripts in the built page, and replaces the policy of a development server', () => {
  expect(/script-src ([^;]*);/.exec(PROD_CSP)?.[1]).toBe("'self' 'wasm-unsafe-eval'");
  // The capitals matter: if names were compared exactly, the server's policy would remain beside
  // the new one.
  const served = { 'Content-Security-Policy': 'x', 'content-type': 'text/html' };
  expect(withDevPolicy(served, 'http://localhost:5173/')).toEqual({
    'content-type': 'text/html',
    'content-security-policy': DEV_CSP,
    'Document-Policy': 'js-profiling',
  });
});

it('serves artifacts with their own policy, wherever the page comes from', async () => {
  const policy = { 'content-security-policy': ARTIFACT_FRAME_CSP };
  // Reads the real artifact page from the source tree, so the tests must run from the folder that
  // contains `ui`.
  const built = await handleAppRequest(`vexel://app${ARTIFACT_FRAME_PATH}`, path.resolve('ui/public'));
  expect(built).toMatchObject({ status: 200, headers: policy });
  expect(withDevPolicy({}, `http://localhost:5173${ARTIFACT_FRAME_PATH}`)).toMatchObject(policy);
  // Without a `connect-src`, connections fall back to `default-src 'none'`.
  expect(ARTIFACT_FRAME_CSP).toMatch(/^sandbox allow-scripts; default-src 'none';(?!.*connect-src)/);
});

it("serves only the files of a session's working directory", async () => {
  const root = path.join(dir(), 'work');
  fs.mkdirSync(path.join(root, 'sub dir'), { recursive: true });
  fs.writeFileSync(path.join(root, 'sub dir', 'page.html'), 'hi');
  fs.writeFileSync(path.join(dir(), 'secret'), 'x');
  fs.symlinkSync(path.join(dir(), 'secret'), path.join(root, 'out.txt'));
  fs.symlinkSync(path.join(root, 'gone'), path.join(root, 'dangling'));
  // The type follows the requested name, not the target of the link, so this HTML page is served
  // as CSS.
  fs.symlinkSync(path.join(root, 'sub dir', 'page.html'), path.join(root, 'in.css'));
  // Opening a pipe normally waits for a writer, so a handler that simply opened it would hang
  // here.
  execFileSync('mkfifo', [path.join(root, 'pipe')]);
  // 403 means that the address is malformed, names no known session or leads out of the root. 404
  // means that the path stays inside, but no regular file can be read there.
  const cases: [string, number, string?][] = [
    ['local/s1/sub%20dir/page.html', 200, 'text/html; charset=utf-8'],
    ['local/s1/sub%20dir%2F..%2Fin.css', 200, 'text/css; charset=utf-8'],
    ['local/s1/sub%20dir', 404],
    ['local/s1/dangling', 404],
    ['local/s1/pipe', 404],
    ['local/s1/out.txt', 403],
    ['local/s1/..%2Fsecret', 403],
    ['local/s1/sub%5C..%5C..%5Csecret', 403],
    ['local/s1/a%00', 403],
    ['local/s1/a//b', 403],
    ['local/s1/', 403],
    ['local/s1', 403],
    ['local/other/in.css', 403],
    ['elsewhere/s1/in.css', 403],
  ];
  for (const [url, status, type = 'application/octet-stream'] of cases) {
    const response = await handleVexelFileRequest({ url: `vexel-file://${url}` }, async (id) =>
      id === 's1' ? root : null,
    );
    expect([url, response.status]).toEqual([url, status]);
    expect(response.headers).toEqual({
      'content-type': type,
      'content-security-policy': VEXEL_FILE_CSP,
      'x-content-type-options': 'nosniff',
    });
  }
});

it('serves a previewed page the files of its own session, but no keys from the home folder', async () => {
  const home = path.join(dir(), 'home');
  // `os.homedir()` follows this variable, so the rule for hidden entries applies to the temporary
  // folder.
  vi.stubEnv('HOME', home);
  for (const file of [
    'page.html',
    'site/a.css',
    '.ssh/key',
    '.ssh/page.html',
    '.trees/t/page.html',
    '.trees/t/a.css',
    'Library/token',
  ]) {
    fs.mkdirSync(path.dirname(path.join(home, file)), { recursive: true });
    fs.writeFileSync(path.join(home, file), 'x');
  }
  fs.symlinkSync(path.join(home, '.ssh'), path.join(home, 'site', 'link'));
  const roots: Record<string, string> = {
    chat: home,
    site: path.join(home, 'site'),
    tree: path.join(home, '.trees/t'),
  };
  // The page's path is compared as written, so `site/link/page.html` counts as part of `site`,
  // although the link leads into `.ssh`. The requested file is resolved first, so `site/link/key`
  // counts as `.ssh`.
  const cases: [documentPath: string, asked: string, status: number][] = [
    ['chat/page.html', 'chat/site/a.css', 200],
    ['chat/page.html', 'chat/.ssh/key', 403],
    ['chat/page.html', 'chat/site/link/key', 403],
    ['chat/page.html', 'chat/Library/token', 403],
    ['chat/deleted.html', 'chat/.ssh/key', 403],
    ['chat/site/link/page.html', 'chat/.ssh/key', 403],
    ['chat/.trees/t/page.html', 'chat/.trees/t/a.css', 200],
    ['chat/.trees/t/page.html', 'chat/.ssh/key', 403],
    ['tree/page.html', 'tree/a.css', 200],
    ['site/a.html', 'chat/page.html', 403],
    ['', 'site/a.css', 403],
  ];
  for (const [documentPath, asked, status] of cases) {
    const ask = async (isNavigation: boolean) => {
      // An empty path stays an empty address, which can't be parsed and so matches no session.
      const view = { documentUrl: documentPath && `vexel-file://local/${documentPath}`, isNavigation };
      const request = { url: `vexel-file://local/${asked}`, view };
      return (await handleVexelFileRequest(request, async (id) => roots[id])).status;
    };
    // The 200 for navigation also proves that the file exists, so a 403 comes from the rules for
    // pages.
    expect([documentPath, asked, await ask(false), await ask(true)]).toEqual([documentPath, asked, status, 200]);
  }
});
