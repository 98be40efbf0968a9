// One turn of the scripted agent. Scenes consist of its steps: say something, think, use a tool, ask. Each step sends
// the same messages as the real agent and writes the same lines to the session's log.
import { spawn } from 'node:child_process';
import { readFile, writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { SESSION_UPDATE, type StopReason } from '@/shared/acp/protocol';
import type { Account } from './account';
import { passGate } from './gate';
import { type LogLine, shortId } from './log';
import type { Params, Peer } from './rpc';
import { readScript } from './script';
import type { Session } from './session';
import type { McpServers } from './mcp/servers';
import type { Diff, ToolResult, ToolUse } from './steps';

/** The parts of the agent that turns, scenes and vendor requests use. */
export interface ScriptedAgent {
  readonly peer: Peer;
  readonly account: Account;
  readonly mcp: McpServers;
  readonly sessions: Map<string, Session>;
  session(params: Params): Session;
  update(sessionId: string, update: Params): void;
  clientSupports(...path: string[]): boolean;
  play(turn: Turn, scene: (turn: Turn) => Promise<void>): Promise<string>;
}

/** A scene throws this to end its turn; so does a cancellation by the user. */
export class TurnEnd extends Error {
  constructor(readonly stopReason: StopReason) {
    super(stopReason);
  }
}

const MAX_OUTPUT_CHARS = 100_000;

const textItem = (text: string) => ({ type: 'content', content: { type: 'text', text } });
const diffItem = (diff: Diff) => ({ type: 'diff', ...diff });

const bareSlug = (modelId: string) => modelId.slice(modelId.indexOf('/') + 1);

export class Turn {
  readonly #abort = new AbortController();
  readonly signal = this.#abort.signal;
  #beginsParagraph = false;
  /** The current reply: its id and the blocks for its log line. */
  #reply: { id: string; blocks: Params[] } = { id: shortId(), blocks: [] };

  constructor(
    readonly agent: ScriptedAgent,
    readonly session: Session,
    readonly prompt: Params[],
  ) {}

  /** The text of the prompt, without attachments. */
  get text(): string {
    return this.prompt
      .filter((block) => block.type === 'text')
      .map((block) => String(block.text))
      .join('\n');
  }

  cancel(): void {
    this.#abort.abort();
  }

  update(update: Params): void {
    this.agent.update(this.session.id, update);
  }

  vendor(method: string, params: Params = {}): void {
    this.agent.peer.notify(method, { sessionId: this.session.id, ...params });
  }

  /** Waits, unless the user cancels the turn. */
  async wait(ms: number): Promise<void> {
    await this.#orCancelled(new Promise((done) => setTimeout(done, ms)));
  }

  /** Waits until the test opens the gate, unless the user cancels the turn. */
  async pass(gate: string): Promise<void> {
    await this.#orCancelled(passGate(gate));
  }

  /** Sends a request to the client. A cancelled turn doesn't wait for the response. */
  request(method: string, params: Params = {}, withdraw?: AbortSignal): Promise<Params> {
    return this.#orCancelled(this.agent.peer.request(method, { sessionId: this.session.id, ...params }, withdraw));
  }

  async #orCancelled<T>(work: Promise<T>): Promise<T> {
    let stop = () => {};
    const cancelled = new Promise<never>((_, reject) => {
      stop = () => reject(new TurnEnd('cancelled'));
      if (this.signal.aborted) stop();
      else this.signal.addEventListener('abort', stop);
    });
    try {
      return await Promise.race([work, cancelled]);
    } finally {
      this.signal.removeEventListener('abort', stop);
    }
  }

  /** Streams text in small pieces, as a model does. */
  say(text: string, delayMs = readScript().delayMs ?? 12): Promise<void> {
    const pieces = text.match(/\s*\S+\s+\S*|\s*\S+|\s+/g) ?? [];
    return this.stream(pieces, pieces.length * delayMs);
  }

  async think(text: string): Promise<void> {
    const pieces = text.match(/\s*\S+\s+\S*|\s*\S+|\s+/g) ?? [];
    await this.stream(pieces, pieces.length * (readScript().delayMs ?? 12), SESSION_UPDATE.agentThoughtChunk);
  }

  /** Distributes the pieces over the given time, even if timers fire late. */
  async stream(
    pieces: readonly string[],
    totalMs: number,
    kind: string = SESSION_UPDATE.agentMessageChunk,
  ): Promise<void> {
    const started = performance.now();
    let sent = 0;
    while (sent < pieces.length) {
      const due = totalMs > 0 ? Math.ceil(((performance.now() - started) / totalMs) * pieces.length) : pieces.length;
      for (const end = Math.min(due, sent + 500, pieces.length); sent < end; sent += 1)
        this.#chunk(kind, pieces[sent] ?? '');
      await this.#orCancelled(this.agent.peer.room());
      // Also pause if the pipe is too slow to keep up with the schedule, so that the client's own messages can arrive.
      if (sent < pieces.length) await this.wait(sent < due ? 0 : Math.min(totalMs / pieces.length, 50));
    }
  }

  /** Starts a new paragraph if the next text directly follows other text of the reply. */
  beginParagraph(): void {
    this.#beginsParagraph = true;
  }

  #chunk(kind: string, piece: string): void {
    const thought = kind === SESSION_UPDATE.agentThoughtChunk;
    const last = this.#reply.blocks.at(-1);
    const field = thought ? 'thinking' : 'text';
    const text = this.#beginsParagraph && last?.type === field ? `\n\n${piece}` : piece;
    this.#beginsParagraph = false;
    const isFirstText = !thought && this.#reply.blocks.every(({ type }) => type !== field);
    if (last?.type === field) last[field] = String(last[field]) + text;
    else this.#reply.blocks.push({ type: field, [field]: text });
    const attribution = { requestedModelId: this.session.model, responseModelId: this.#answering() };
    this.update({
      sessionUpdate: kind,
      messageId: this.#reply.id,
      content: { type: 'text', text },
      ...(isFirstText && { _meta: { vexel: attribution } }),
    });
  }

  /** Returns the model that replies. The choice "Auto" always leads to the same one. */
  #answering(): string {
    return this.session.model.endsWith('/auto') ? 'vexel-dev/heron-3-large' : this.session.model;
  }

  /** Returns the log line that the reply would have if it ended now. */
  unfinishedReply(): LogLine {
    const { id, blocks } = this.#reply;
    return { type: 'message', id, timestamp: '', message: { role: 'assistant', content: blocks } };
  }

  /** Drops the reply so far, so that the log line is empty, as after a broken connection to the model. */
  loseReply(): void {
    this.#reply.blocks = [];
  }

  /** Writes the reply so far to the log. Anything that follows belongs to a new message. */
  finishReply(stopReason: string, errorMessage?: string): void {
    const { id, blocks } = this.#reply;
    if (blocks.length > 0 || errorMessage) {
      this.session.log.append(
        'message',
        {
          message: {
            role: 'assistant',
            content: blocks,
            stopReason,
            timestamp: Date.now(),
            model: bareSlug(this.session.model),
            responseModel: bareSlug(this.#answering()),
            ...(errorMessage && { errorMessage }),
          },
        },
        id,
      );
    }
    this.#reply = { id: shortId(), blocks: [] };
  }

  /** Shows a tool call, asks for permission if necessary, does the work and reports its result. */
  async tool(use: ToolUse, work: (call: ToolCall) => Promise<ToolResult> | ToolResult): Promise<ToolResult> {
    const { name, kind, title = name, input = {}, locations = [], diffs = [] } = use;
    const call = new ToolCall(this, `call_${shortId()}`);
    const shown = { toolCallId: call.id, title, name, kind, rawInput: input, locations, content: diffs.map(diffItem) };
    this.#reply.blocks.push({ type: 'toolCall', id: call.id, name, arguments: input });
    this.update({ sessionUpdate: SESSION_UPDATE.toolCall, ...shown, status: 'pending' });
    // The reply ends after its tool calls. Calls that are made at the same time belong to the same reply.
    const reply = this.#reply;
    await new Promise(setImmediate);
    if (this.#reply === reply) this.finishReply('toolUse');

    let result: ToolResult;
    if (await this.#allowed(use, shown)) {
      call.progress({ status: 'in_progress' });
      try {
        result = await work(call);
      } catch (error) {
        if (error instanceof TurnEnd) throw error;
        result = { failed: true, text: error instanceof Error ? error.message : String(error) };
      }
    } else {
      result = { failed: true, text: 'The user did not allow this.' };
    }

    call.finish(name, result);
    this.pickUpSteers();
    return result;
  }

  async #allowed({ name, ask }: ToolUse, toolCall: Params): Promise<boolean> {
    const asks =
      ask && !this.session.allowed.has(name) && (ask === 'always' || !['auto', 'yolo'].includes(this.session.mode));
    if (!asks) return true;
    const { outcome } = await this.request('session/request_permission', {
      toolCall,
      options: [
        { optionId: 'once', name: 'Allow once', kind: 'allow_once' },
        { optionId: 'always', name: 'Always allow', kind: 'allow_always' },
        { optionId: 'no', name: 'Reject', kind: 'reject_once' },
      ],
    });
    const { outcome: kind, optionId } = outcome as { outcome: string; optionId?: string };
    // When the user stops a turn, the client first cancels the permission requests and immediately afterwards the turn.
    // Wait for that, so that the turn doesn't continue in between.
    if (kind === 'cancelled') await this.wait(500);
    if (optionId === 'always') this.session.allowed.add(name);
    return optionId === 'once' || optionId === 'always';
  }

  /** Runs a shell command in the agent itself and shows its output while it runs. */
  run(command: string, ask: ToolUse['ask'] = true): Promise<ToolResult> {
    return this.tool({ name: 'bash', kind: 'execute', title: command, input: { command }, ask }, (call) =>
      this.#orCancelled(
        new Promise((done) => {
          const child = spawn('sh', ['-c', command], { cwd: this.session.cwd, stdio: ['ignore', 'pipe', 'pipe'] });
          let output = '';
          const take = (chunk: string) => {
            // Each update repeats the output, so a long one loses its beginning.
            output = (output + chunk).slice(-MAX_OUTPUT_CHARS);
            call.progress({ content: [textItem(output)] });
          };
          child.stdout.setEncoding('utf8').on('data', take);
          child.stderr.setEncoding('utf8').on('data', take);
          const stop = () => {
            child.kill();
            // The shell's own commands go on. They end with their next output, which nobody reads any more.
            child.stdout.destroy();
            child.stderr.destroy();
          };
          this.signal.addEventListener('abort', stop, { once: true });
          child.on('error', (error) => done({ failed: true, text: error.message }));
          child.on('close', (code) =>
            done({ failed: code !== 0, text: code ? `${output}\nExit status ${code}` : output }),
          );
        }),
      ),
    );
  }

  /** Runs a shell command in one of the client's terminals, and kills it if the turn is cancelled. */
  terminal(command: string): Promise<ToolResult> {
    return this.tool({ name: 'bash', kind: 'execute', title: command, input: { command }, ask: true }, async (call) => {
      // These requests continue after a cancellation, because the command must still be ended.
      const ask = (method: string, params: Params) =>
        this.agent.peer.request(method, { sessionId: this.session.id, ...params });
      const { terminalId } = await ask('terminal/create', {
        command: 'sh',
        args: ['-c', command],
        env: [],
        cwd: this.session.cwd,
        outputByteLimit: MAX_OUTPUT_CHARS,
      });
      call.progress({ content: [{ type: 'terminal', terminalId }] });
      try {
        const { exitCode } = await this.request('terminal/wait_for_exit', { terminalId });
        const { output } = await this.request('terminal/output', { terminalId });
        return { failed: exitCode !== 0, text: String(output) };
      } finally {
        if (this.signal.aborted) await ask('terminal/kill', { terminalId });
        await ask('terminal/release', { terminalId });
      }
    });
  }

  /** Reads a file, through the client if it offers that. */
  read(path: string, line?: number, limit?: number): Promise<ToolResult> {
    const use: ToolUse = {
      name: 'read',
      kind: 'read',
      title: `Read ${path}`,
      input: { path },
      locations: [{ path, ...(line && { line }) }],
    };
    return this.tool(use, async () => {
      if (!this.agent.clientSupports('fs', 'readTextFile'))
        return { text: await readFile(resolve(this.session.cwd, path), 'utf8') };
      const { content } = await this.request('fs/read_text_file', {
        path,
        ...(line && { line }),
        ...(limit && { limit }),
      });
      return { text: String(content) };
    });
  }

  /** Writes a file, through the client if it offers that. */
  write(path: string, content: string): Promise<ToolResult> {
    const diffs = [{ path, oldText: null, newText: content }];
    const use: ToolUse = {
      name: 'write',
      kind: 'edit',
      title: `Write ${path}`,
      input: { path, content },
      locations: [{ path }],
      diffs,
      ask: true,
    };
    return this.tool(use, async () => {
      if (this.agent.clientSupports('fs', 'writeTextFile')) await this.request('fs/write_text_file', { path, content });
      else await writeFile(resolve(this.session.cwd, path), content);
      return { text: `Wrote ${content.length} characters`, diffs };
    });
  }

  /** Asks the user. Returns undefined if the client doesn't support questions or the user doesn't answer. */
  async ask(message: string, properties: Params, withdraw?: AbortSignal): Promise<unknown> {
    if (!this.agent.clientSupports('elicitation', 'form')) return undefined;
    const key = Object.keys(properties)[0] ?? 'answer';
    const requestedSchema = { type: 'object', properties, required: [key] };
    const { action, content } = await this.request(
      'elicitation/create',
      { mode: 'form', message, requestedSchema },
      withdraw,
    );
    return action === 'accept' ? (content as Params)[key] : undefined;
  }

  /** Picks up the steers that have arrived: repeats them to the client and adds them to the conversation. */
  pickUpSteers(): string[] {
    const steers = this.session.steers.splice(0);
    if (steers.length > 0) this.finishReply('stop');
    for (const text of steers) {
      const content = { type: 'text', text };
      const messageId = this.session.log.append('message', {
        message: { role: 'user', content: [content], timestamp: Date.now() },
      });
      this.update({ sessionUpdate: SESSION_UPDATE.userMessageChunk, messageId, content });
    }
    this.#taken.push(...steers);
    return steers;
  }
  /** Steers that the agent has picked up but not answered yet. */
  #taken: string[] = [];

  async answerSteers(): Promise<void> {
    this.pickUpSteers();
    for (let steer = this.#taken.shift(); steer !== undefined; steer = this.#taken.shift()) {
      await this.say(`Understood, I’ll take this into account: ${steer}\n\n`);
      this.pickUpSteers();
    }
  }
}

/** A running tool call. */
export class ToolCall {
  constructor(
    private readonly turn: Turn,
    readonly id: string,
  ) {}

  progress(fields: Params): void {
    this.turn.update({ sessionUpdate: SESSION_UPDATE.toolCallUpdate, toolCallId: this.id, ...fields });
  }

  finish(name: string, result: ToolResult): void {
    const { text = '', diffs = [], content = [], details, failed = false, background = false } = result;
    const output = [{ type: 'text', text }];
    this.progress({
      status: background ? 'in_progress' : failed ? 'failed' : 'completed',
      content: [...(text ? [textItem(text)] : []), ...diffs.map(diffItem), ...content],
      rawOutput: { content: output, isError: failed, ...(details && { details }) },
    });
    this.turn.session.log.append('message', {
      message: {
        role: 'toolResult',
        toolCallId: this.id,
        toolName: name,
        content: output,
        isError: failed,
        timestamp: Date.now(),
        ...(details && { details }),
      },
    });
  }
}
