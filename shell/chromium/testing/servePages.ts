// Serves pages for the shell's tests.
import type { Shell } from '../../contract';

const POLICY = "default-src 'self'; img-src 'self' attachment:; style-src 'self' 'unsafe-inline'; connect-src 'self'";

/** Serves each page as `vexel://app/<name>`. */
export function servePages(shell: Shell, pages: Record<string, string>): void {
  shell.schemes.handle('vexel', ({ url }) => {
    const body = pages[new URL(url).pathname.slice(1)];
    const headers = { 'content-type': 'text/html', 'content-security-policy': POLICY };
    return { status: body === undefined ? 404 : 200, headers, body: body ?? 'Not found' };
  });
}
