// Serves the files of a session's working directory to the embedded browser, at `vexel-file://local/<session>/<path>`.
// Nothing outside that directory is served, not even through links. Previewed pages are not trusted, so a page can only
// load files of its own session. If the session works in the home folder, files that may contain keys are excluded.
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { URL_HOST, VEXEL_FILE_SCHEME } from '@/shared/constants/schemes';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import type { SchemeRequest, SchemeResponse, Schemes } from '@/shell/contract';
import { requireResponsiveFile } from '../responsiveFolder';
import { readStart, withFileInside } from '../openFile';

/** Returns the working directory of a session, or nothing if there is no such session or it has none. */
export type ResolveSessionRoot = (sessionId: string) => Promise<string | null | undefined>;

/** Forms can only be sent to this scheme, so that a previewed page can't post the user's files elsewhere. */
export const VEXEL_FILE_CSP = [
  "default-src 'self' https: data: blob:",
  "script-src 'self' 'unsafe-inline' https:",
  "style-src 'self' 'unsafe-inline' https:",
  "connect-src 'self'",
  "form-action 'self'",
  "frame-ancestors 'none'",
].join('; ');

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  html: 'text/html; charset=utf-8',
  htm: 'text/html; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  mjs: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  json: 'application/json; charset=utf-8',
  map: 'application/json; charset=utf-8',
  txt: 'text/plain; charset=utf-8',
  svg: 'image/svg+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  ico: 'image/x-icon',
  woff: 'font/woff',
  woff2: 'font/woff2',
};
const UNKNOWN_TYPE = 'application/octet-stream';

/** A file is sent to the view in one encoded piece, and the browser accepts at most 100 MB. */
const MAX_BYTES = 70 * 1024 * 1024;

export function contentTypeFor(file: string): string {
  const extension = /\.([^./\\]*)$/.exec(file)?.[1]?.toLowerCase() ?? '';
  return Object.hasOwn(CONTENT_TYPES, extension) ? CONTENT_TYPES[extension]! : UNKNOWN_TYPE;
}

export function parseVexelFileUrl(url: string): { sessionId: string; relPath: string } | null {
  let parsed: URL;
  try {
    parsed = new URL(url);
  } catch {
    return null;
  }
  if (parsed.protocol !== `${VEXEL_FILE_SCHEME}:` || parsed.host !== URL_HOST) return null;
  const [rawId, ...rawSegments] = parsed.pathname.replace(/^\//, '').split('/');
  if (!rawId || rawSegments.length === 0 || rawSegments.includes('')) return null;
  try {
    return { sessionId: decodeURIComponent(rawId), relPath: rawSegments.map(decodeURIComponent).join('/') };
  } catch {
    return null;
  }
}

/** Returns the absolute path of a "/"-separated relative path, or null if it leads out of the root. */
export function resolveContainedPath(root: string, relPath: string): string | null {
  if (/[\\\0]/.test(relPath)) return null;
  if (workspaceRelativePath(root, `${root}/${relPath}`) === null) return null;
  return path.join(root, ...relPath.split('/'));
}

/** Returns the file that a relative path leads to after all links are resolved, or null if it is outside the root. */
export async function realPathWithin(root: string, relPath: string): Promise<string | null> {
  const file = resolveContainedPath(root, relPath);
  if (!file) return null;
  const [realFile, realRoot] = await Promise.all([fs.realpath(file), fs.realpath(root)]);
  return workspaceRelativePath(realRoot, realFile) === null ? null : realFile;
}

export async function handleVexelFileRequest(
  { url, view }: Pick<SchemeRequest, 'url' | 'view'>,
  resolveRoot: ResolveSessionRoot,
): Promise<SchemeResponse> {
  const target = parseVexelFileUrl(url);
  const root = target && (await resolveRoot(target.sessionId));
  if (!root) return answer(403, 'Forbidden');
  // The view may navigate to any document, because the previous page can't read the new one.
  const page = view && !view.isNavigation ? parseVexelFileUrl(view.documentUrl) : undefined;
  if (page !== undefined && page?.sessionId !== target.sessionId) return answer(403, 'Forbidden');
  const file = resolveContainedPath(root, target.relPath);
  if (!file) return answer(403, 'Forbidden');
  try {
    await requireResponsiveFile(file, root);
    const served = await withFileInside(root, file, async (handle, realFile) => {
      if (page && (await isOffLimits(page.relPath, root, realFile))) return null;
      const bytes = await readStart(handle, MAX_BYTES + 1);
      return bytes.length > MAX_BYTES ? answer(404, 'Not found') : answer(200, bytes, contentTypeFor(target.relPath));
    });
    return served ?? answer(403, 'Forbidden');
  } catch {
    return answer(404, 'Not found');
  }
}

/**
 * Hidden entries of the home folder, such as `.ssh`, may contain keys. Only a page in the same entry can load files
 * from it. Links in the page's own path are not resolved. Otherwise, a page that was replaced by a link into such an
 * entry would count as part of it.
 */
async function isOffLimits(pagePath: string, root: string, realFile: string): Promise<boolean> {
  const entry = await hiddenHomeEntry(realFile);
  return entry !== null && entry !== (await hiddenHomeEntry(path.join(await fs.realpath(root), pagePath)));
}

async function hiddenHomeEntry(realFile: string): Promise<string | null> {
  const home = await fs.realpath(os.homedir());
  const entry = workspaceRelativePath(home, realFile)?.split('/')[0] ?? '';
  return /^(\..*|library|appdata)$/i.test(entry) ? entry : null;
}

const answer = (status: number, body: string | Uint8Array, type = UNKNOWN_TYPE): SchemeResponse => ({
  status,
  headers: {
    'content-type': type,
    'content-security-policy': VEXEL_FILE_CSP,
    'x-content-type-options': 'nosniff',
  },
  body,
});

export function registerVexelFileProtocolHandler(schemes: Schemes, resolveRoot: ResolveSessionRoot): void {
  schemes.handle(VEXEL_FILE_SCHEME, (request) => handleVexelFileRequest(request, resolveRoot));
}
