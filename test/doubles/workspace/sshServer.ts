// The SSH server of a workspace. It runs real commands and terminals for every client that was
// admitted to the workspace.
import { spawn } from 'node:child_process';
import { createRequire } from 'node:module';
import type * as NodePty from '@lydell/node-pty';
import ssh2, { type PseudoTtyInfo, type ServerChannel, type Session } from 'ssh2';
import { createWebSocketStream, type WebSocket } from 'ws';
import { environmentOf, homeOf } from './home';

const require = createRequire(import.meta.url);
const hostKey = ssh2.utils.generateKeyPairSync('ed25519').private;

export function serveSsh(workspaceId: string, socket: WebSocket): void {
  const server = new ssh2.Server({ hostKeys: [hostKey] }, (client) => {
    client.on('authentication', (login) => {
      if (login.method === 'none' && login.username === 'developer') login.accept();
      else login.reject(['none']);
    });
    client.on('session', (accept) => serveSession(workspaceId, accept()));
    // A lost connection doesn't affect the server.
    client.on('error', () => {});
  });
  const stream = createWebSocketStream(socket, { allowHalfOpen: false });
  stream.on('error', () => {});
  server.injectSocket(stream as never);
}

function serveSession(workspaceId: string, session: Session): void {
  let size: PseudoTtyInfo | undefined;
  let terminal: NodePty.IPty | undefined;
  session.on('pty', (accept, _refuse, info) => {
    size = info;
    accept?.();
  });
  session.on('window-change', (accept, _refuse, { cols, rows }) => {
    terminal?.resize(cols, rows);
    accept?.();
  });
  session.on('exec', (accept, _refuse, { command }) => {
    const channel = accept();
    channel.on('error', () => {});
    if (size) terminal = runInTerminal(workspaceId, command, size, channel);
    else run(workspaceId, command, channel);
  });
}

function run(workspaceId: string, command: string, channel: ServerChannel): void {
  const child = spawn('/bin/sh', ['-c', command], {
    cwd: homeOf(workspaceId),
    env: environmentOf(workspaceId),
    detached: true,
  });
  child.stdin.on('error', () => {});
  channel.pipe(child.stdin);
  child.stdout.pipe(channel, { end: false });
  child.stderr.pipe(channel.stderr, { end: false });
  child.on('close', (status, signal) => {
    if (signal) channel.exit(signal, false, '');
    else channel.exit(status ?? 1);
    channel.end();
  });
  channel.on('close', () => {
    if (child.exitCode === null && child.signalCode === null && child.pid) process.kill(-child.pid, 'SIGHUP');
  });
}

function runInTerminal(
  workspaceId: string,
  command: string,
  size: PseudoTtyInfo,
  channel: ServerChannel,
): NodePty.IPty {
  // Loaded only when needed, because the demo also runs where this module could not be installed.
  const { spawn: spawnTerminal } = require('@lydell/node-pty') as typeof NodePty;
  const { cols, rows } = size;
  const options = { cols, rows, cwd: homeOf(workspaceId), env: environmentOf(workspaceId), encoding: null };
  const terminal = spawnTerminal('/bin/sh', ['-c', command], { name: 'xterm-256color', ...options });
  let hasEnded = false;
  // Without an encoding the data are bytes, although the types say otherwise.
  terminal.onData((data) => {
    if (!channel.write(data)) terminal.pause();
  });
  channel.on('drain', () => terminal.resume());
  channel.on('data', (keys: Buffer) => terminal.write(keys.toString()));
  terminal.onExit(({ exitCode, signal }) => {
    hasEnded = true;
    channel.exit(signal ? 129 : exitCode);
    channel.end();
  });
  channel.on('close', () => {
    if (!hasEnded) terminal.kill();
  });
  return terminal;
}
