// A session in a workspace: one agent that outlives its connections. Only one client can be connected at a time.
import { type ChildProcess, spawn } from 'node:child_process';
import type { WebSocket } from 'ws';
import { environmentOf, homeOf } from './home';

/** If a slow client has more unsent data than this, the agent has to wait. */
const MAX_UNSENT_BYTES = 1 << 20;
const TAKEN_OVER = 4002;
const AGENT_ENDED = 4003;

export class AgentSession {
  alive = true;
  readonly #agent: ChildProcess;
  #link: WebSocket | undefined;
  /** The start of an incomplete line. */
  #rest: Buffer[] = [];

  constructor(workspaceId: string) {
    const { VEXEL_CLI_PATH, VEXEL_SCRIPT, VEXEL_SCRIPT_RECORD } = process.env;
    this.#agent = spawn(process.execPath, [VEXEL_CLI_PATH ?? '', '--mode', 'acp'], {
      cwd: homeOf(workspaceId),
      env: { ...environmentOf(workspaceId), VEXEL_SCRIPT, VEXEL_SCRIPT_RECORD },
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    this.#agent.stdin!.on('error', () => {});
    this.#agent.stdout!.on('data', (chunk: Buffer) => this.#forward(chunk));
    this.#agent.on('close', (status, signal) => {
      this.alive = false;
      this.#link?.close(AGENT_ENDED, `ended with ${signal ?? status}`);
    });
  }

  connect(link: WebSocket): void {
    this.#link?.close(TAKEN_OVER, 'another client has connected');
    this.#link = link;
    this.#agent.stdout!.resume();
    link.on('message', (frame: Buffer, isBinary) => {
      if (!isBinary && this.#link === link) this.#agent.stdin!.write(frame);
    });
    link.on('close', () => {
      if (this.#link === link) this.#link = undefined;
      this.#agent.stdout!.resume();
    });
  }

  /** A frame contains only complete lines. Output without a connected client is lost, except in the agent's log. */
  #forward(chunk: Buffer): void {
    const end = chunk.lastIndexOf('\n') + 1;
    if (end === 0) return void this.#rest.push(chunk);
    const lines = Buffer.concat([...this.#rest, chunk.subarray(0, end)]);
    this.#rest = [chunk.subarray(end)];
    const link = this.#link;
    if (link?.readyState !== link?.OPEN) return;
    link?.send(lines, { binary: false }, () => this.#agent.stdout!.resume());
    if (link && link.bufferedAmount > MAX_UNSENT_BYTES) this.#agent.stdout!.pause();
  }
}
