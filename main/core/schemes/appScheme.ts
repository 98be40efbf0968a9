// Serves the page's own files at `vexel://app/…`, and restricts what the page may load and connect to.
import fs from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { ANALYTICS_ORIGINS, CRASH_REPORT_ORIGIN_PATTERN, devServerUrl } from '@/shared/constants/build';
import {
  APP_PAGE_URL,
  APP_SCHEME,
  ARTIFACT_FRAME_PATH,
  ATTACHMENT_SCHEME,
  VEXEL_FILE_SCHEME,
} from '@/shared/constants/schemes';
import type { SchemeDeclaration, SchemeResponse, Schemes } from '@/shell/contract';
import { startTraceHeader } from '../diagnostics/startTrace';
import { testAnalyticsHost } from '../diagnostics/telemetrySettings';
import { isEnoent } from '../errors';

/** Must be declared once, before the shell is ready. */
export const SCHEME_DECLARATIONS: SchemeDeclaration[] = [
  { scheme: APP_SCHEME, privileges: { standard: true, secure: true, stream: true, fetch: true, cors: true } },
  { scheme: ATTACHMENT_SCHEME, privileges: { standard: true, secure: true, fetch: true } },
  // A previewed page may fetch the files next to it.
  { scheme: VEXEL_FILE_SCHEME, privileges: { standard: true, secure: true, fetch: true, views: true } },
];

/** The folder of the built page, next to that of the built main process. */
export const RENDERER_ROOT = fileURLToPath(new URL('../ui', import.meta.url));

const MIME_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.map': 'application/json',
  '.wasm': 'application/wasm',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.ico': 'image/x-icon',
  '.txt': 'text/plain',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
};

/** Allows crash reports to contain profiles of the page's scripts. */
const DOC_POLICY = 'js-profiling';

const policy = (directives: Record<string, string>): string =>
  Object.entries(directives)
    .map(([name, sources]) => `${name} ${sources};`)
    .join(' ');

/** Inline scripts are forbidden. A script that must run before the first paint is in a small file of its own. */
export const PROD_CSP = policy({
  'default-src': "'self'",
  'script-src': "'self' 'wasm-unsafe-eval'",
  'worker-src': "'self' blob:",
  'style-src': "'self' 'unsafe-inline'",
  'img-src': "'self' data: blob: attachment: https:",
  'font-src': "'self' data:",
  'connect-src': ["'self' blob:", ...ANALYTICS_ORIGINS, CRASH_REPORT_ORIGIN_PATTERN].join(' '),
  'frame-src': "'self'",
});

/** The development server injects scripts and communicates with the page over a web socket. */
export const DEV_CSP = policy({
  'default-src': "'self'",
  'script-src': "'self' 'unsafe-inline' 'unsafe-eval'",
  'worker-src': "'self' blob:",
  'style-src': "'self' 'unsafe-inline'",
  'img-src': "'self' data: blob: attachment: https:",
  'font-src': "'self' data:",
  'connect-src': ["'self' blob: ws://localhost:* http://localhost:*", ...ANALYTICS_ORIGINS].join(' '),
  'frame-src': "'self' http://localhost:* http://127.0.0.1:*",
});

/**
 * For artifacts that an agent has designed. Their scripts run, but can only load pictures from the web. The addresses of
 * these pictures can still send data out. The sandbox is repeated here in case a frame is created without one.
 */
export const ARTIFACT_FRAME_CSP = policy({
  sandbox: 'allow-scripts',
  'default-src': "'none'",
  'script-src': "'unsafe-inline' 'unsafe-eval'",
  'style-src': "'unsafe-inline'",
  'img-src': 'data: blob: https:',
  'font-src': 'data:',
});

function policyFor(url: string, ordinary: string): string {
  if (new URL(url).pathname === ARTIFACT_FRAME_PATH) return ARTIFACT_FRAME_CSP;
  const testHost = testAnalyticsHost();
  return testHost ? ordinary.replace('connect-src', `connect-src ${testHost}`) : ordinary;
}

/** The address that the page is loaded from: the development server if one is set, otherwise the built files. */
export function appRendererUrl(
  query?: Record<string, string>,
  base = devServerUrl(process.env) ?? APP_PAGE_URL,
): string {
  return query ? `${base}?${new URLSearchParams(query)}` : base;
}

/** Whether an address is on the page's development server. False if none is set. */
export function isDevelopmentRendererUrl(address: string): boolean {
  const server = devServerUrl(process.env);
  return server !== undefined && URL.canParse(address) && new URL(address).origin === new URL(server).origin;
}

/** Returns the file for the path of an address, or null if it is outside the page's folder. */
export function resolveAppFile(pathname: string, root = RENDERER_ROOT): string | null {
  let relative: string;
  try {
    relative = decodeURIComponent(pathname).replace(/^\/+/, '');
  } catch {
    return null;
  }
  const file = path.resolve(root, relative || 'index.html');
  return !relative.includes('\0') && (file === root || file.startsWith(root + path.sep)) ? file : null;
}

function appResponseHeaders(url: string, file: string): Record<string, string> {
  return {
    'content-type': MIME_TYPES[path.extname(file).toLowerCase()] ?? 'application/octet-stream',
    'content-security-policy': policyFor(url, PROD_CSP),
    'document-policy': DOC_POLICY,
  };
}

/** Adds the trace of the startup to the head of the document, where the page looks for it. */
async function readAppFile(file: string): Promise<Uint8Array | string> {
  const body = await fs.readFile(file);
  const trace = file.endsWith('index.html') && startTraceHeader();
  return trace ? String(body).replace('<head>', `<head><meta name="sentry-trace" content="${trace}">`) : body;
}

export async function handleAppRequest(url: string, root = RENDERER_ROOT): Promise<SchemeResponse> {
  const file = resolveAppFile(new URL(url).pathname, root);
  try {
    if (file) return { status: 200, headers: appResponseHeaders(url, file), body: await readAppFile(file) };
  } catch (error) {
    if (!isEnoent(error)) throw error;
  }
  return { status: 404, headers: { 'content-type': 'text/plain' }, body: 'Not found' };
}

export function registerAppProtocolHandler(schemes: Schemes): void {
  schemes.handle(APP_SCHEME, (request) => handleAppRequest(request.url));
}

/** Replaces the policies of the development server's response with those of the application. */
export function withDevPolicy(headers: Record<string, string>, url: string): Record<string, string> {
  const replaced = ['content-security-policy', 'document-policy'];
  const kept = Object.entries(headers).filter(([name]) => !replaced.includes(name.toLowerCase()));
  return {
    ...Object.fromEntries(kept),
    'content-security-policy': policyFor(url, DEV_CSP),
    'Document-Policy': DOC_POLICY,
  };
}

let cspApplied = false;

/** Has an effect only if the page comes from a development server. */
export function applyCsp(schemes: Schemes): void {
  if (cspApplied || !devServerUrl(process.env)) return;
  cspApplied = true;
  schemes.rewriteDevServerHeaders(withDevPolicy);
}
