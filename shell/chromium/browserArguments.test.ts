// Checks with a proxy which sites the application's browsers contact.
import { writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { findBrowser } from './findBrowser.mjs';
import { startShell } from './testing/shellUnderTest';

const dir = useTempDir();

it('contacts only the sites that the user opens', async () => {
  const contacted = new Set<string>();
  const record = ({ headers }: IncomingMessage) => contacted.add(headers.host!);
  const proxy = createServer((request, response) => {
    record(request);
    response.setHeader('content-type', 'text/html').end('<title>Shop</title>');
  });
  proxy.on('connect', (request, socket) => {
    record(request);
    socket.destroy();
  });
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void proxy.close());
  const args = [
    `--proxy-server=127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    // Some requests normally follow ten seconds after the start. Chromium sends them immediately here.
    '--enable-features=OptimizationTargetPrediction:fetch_startup_delay_ms/0',
  ];
  const program = join(dir(), 'browser');
  writeFileSync(program, `#!/bin/sh\nexec "${findBrowser()}" "$@" ${args.join(' ')}`, { mode: 0o700 });
  const { shell, window, end } = await startShell({ VEXEL_BROWSER_PATH: program });
  onTestFinished(end);

  const view = shell.views.create(window);
  view.load('http://shop.example/');
  await expect.poll(() => view.getTitle()).toBe('Shop');
  expect([...contacted]).toEqual(['shop.example']);
});
