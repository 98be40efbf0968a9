// The scripted agent's terminal interface: a small client that uses the protocol to communicate with an agent
// in the same process. So every scene works here too, and writes the same session log.
import { createInterface, type Interface } from 'node:readline';
import { PassThrough } from 'node:stream';
import { LIFECYCLE_SESSION_VARIABLE, OSC_PREFIX, OSC_TERMINATOR } from '@/shared/acp/agentLifecycle';
import { MODEL_OPTION_ID, PERMISSION_MODE_OPTION_ID } from '@/shared/acp/configOptions';
import { ACP_PROTOCOL_VERSION, SESSION_UPDATE } from '@/shared/acp/protocol';
import { Agent } from './agent';
import { asParams, METHOD_NOT_FOUND, Peer, RpcError, type Params } from './rpc';

export interface TerminalOptions {
  /** The conversation to continue. */
  resume?: string;
  prompt?: string;
  model?: string;
  mode?: string;
  systemPrompt?: string;
  /** Whether the agent reports to the application what it is doing. */
  reports: boolean;
}

const ENTER_FULL_SCREEN = '\x1b[?1049h\x1b[H\x1b[2J';
const LEAVE_FULL_SCREEN = '\x1b[?1049l';
const dim = (text: string) => `\x1b[2m${text}\x1b[22m`;
const bold = (text: string) => `\x1b[1m${text}\x1b[22m`;

const write = (text: string) => process.stdout.write(text);

export class TerminalInterface {
  readonly #peer: Peer;
  readonly #lines: Interface;
  #sessionId = '';
  #isRunning = false;
  /** True once the session is open. */
  #isReady = false;
  /** Lines that were typed before the session was open or during a turn. */
  readonly #waiting: string[] = [];
  /** The type of the last output. Other types of output are separated from it by a blank line. */
  #shownKind: unknown;
  /** Receives the next line as the answer to a question. */
  #answer: ((line: string) => void) | undefined;

  constructor(private readonly options: TerminalOptions) {
    const toAgent = new PassThrough();
    const fromAgent = new PassThrough();
    new Agent([], toAgent, fromAgent);
    this.#peer = new Peer(fromAgent, toAgent, {
      request: (method, params) => this.#ask(method, params),
      notification: (method, params) => {
        if (method === 'session/update' && params.sessionId === this.#sessionId) this.#show(asParams(params.update));
      },
    });
    this.#lines = createInterface({ input: process.stdin, output: process.stdout, terminal: true, prompt: '> ' });
    this.#lines.on('line', (line) => this.#take(line.trim()));
    this.#lines.on('close', () => leave(0));
    this.#lines.on('SIGINT', () => {
      if (this.#isRunning) this.#peer.notify('session/cancel', { sessionId: this.#sessionId });
      else leave(0);
    });
  }

  async start(): Promise<void> {
    const { resume, model, mode, systemPrompt, prompt } = this.options;
    write(`${ENTER_FULL_SCREEN}${bold('Scripted agent')}\n${dim('Say hello. Ctrl+C stops a reply, or quits.')}\n`);
    try {
      await this.#open(resume, systemPrompt);
      if (model) await this.#setOption(MODEL_OPTION_ID, model);
      // This also writes the first line of the log, without which the conversation could not be loaded again.
      if (!resume) await this.#setOption(PERMISSION_MODE_OPTION_ID, mode ?? 'default');
    } catch (error) {
      leave(1, messageOf(error));
    }
    this.#reportStart();
    this.#isReady = true;
    if (prompt?.trim()) {
      write(`\n> ${prompt.trim()}`);
      this.#take(prompt.trim());
    } else this.#takeNext();
  }

  async #open(resume: string | undefined, systemPrompt: string | undefined): Promise<void> {
    const clientCapabilities = { elicitation: { form: {} } };
    await this.#peer.request('initialize', { protocolVersion: ACP_PROTOCOL_VERSION, clientCapabilities });
    // The history arrives before the response, so the id must already be set.
    this.#sessionId = resume ?? '';
    const { sessionId } = await this.#peer.request(resume ? 'session/load' : 'session/new', {
      ...(resume && { sessionId: resume }),
      cwd: process.cwd(),
      mcpServers: [],
      ...(systemPrompt && { _meta: { vexel: { appendSystemPrompt: systemPrompt } } }),
    });
    this.#sessionId = String(sessionId);
  }

  /** Begins another conversation, which has no log until something is said. */
  async #clear(): Promise<void> {
    await this.#open(undefined, this.options.systemPrompt);
    this.#reportStart();
    this.#takeNext();
  }

  #setOption(configId: string, value: string): Promise<Params> {
    return this.#peer.request('session/set_config_option', { sessionId: this.#sessionId, configId, value });
  }

  #take(line: string): void {
    const answer = this.#answer;
    this.#answer = undefined;
    if (answer) answer(line);
    else if (line === '/exit') leave(0);
    else if (this.#isRunning || !this.#isReady) this.#waiting.push(line);
    else if (line === '/clear') void this.#clear();
    else if (line) void this.#prompt(line);
    else this.#await();
  }

  #await(): void {
    // `prompt` clears the line with the cursor.
    write('\n\n');
    this.#lines.prompt();
  }

  async #prompt(text: string): Promise<void> {
    this.#isRunning = true;
    this.#report('agent_running');
    try {
      const prompt = [{ type: 'text', text }];
      const { stopReason } = await this.#peer.request('session/prompt', { sessionId: this.#sessionId, prompt });
      if (stopReason === 'cancelled') write(`\n${dim('Stopped')}`);
      this.#report('agent_done', { stopReason: stopReason === 'cancelled' ? 'aborted' : 'stop' });
    } catch (error) {
      write(`\n${bold('Error')}  ${messageOf(error)}`);
      this.#report('agent_done', { stopReason: 'error', error: messageOf(error) });
    }
    this.#isRunning = false;
    this.#shownKind = undefined;
    this.#takeNext();
  }

  #takeNext(): void {
    const next = this.#waiting.shift();
    if (next === undefined) this.#await();
    else this.#take(next);
  }

  #show(update: Params): void {
    const { sessionUpdate: kind, title } = update;
    const text = String(asParams(update.content).text ?? '');
    const shown: Record<string, string> = {
      [SESSION_UPDATE.userMessageChunk]: `> ${text}`,
      [SESSION_UPDATE.agentMessageChunk]: text,
      [SESSION_UPDATE.agentThoughtChunk]: dim(text),
      [SESSION_UPDATE.toolCall]: `${bold('●')} ${String(title)}`,
    };
    if (kind === SESSION_UPDATE.sessionInfo) this.#report('session_title', { title });
    const piece = shown[String(kind)];
    if (piece === undefined) return;
    if (kind !== this.#shownKind) write('\n\n');
    else if (kind === SESSION_UPDATE.toolCall) write('\n');
    this.#shownKind = kind;
    write(piece);
  }

  /** Handles the agent's requests: permissions, and the first field of a form. */
  async #ask(method: string, params: Params): Promise<unknown> {
    if (method === 'session/request_permission') {
      const { title, name } = asParams(params.toolCall);
      const line = await this.#question(`Allow ${String(title)}? (y/n)`, { kind: 'permission', toolName: name });
      return { outcome: { outcome: 'selected', optionId: /^y/i.test(line) ? 'once' : 'no' } };
    }
    if (method === 'elicitation/create') {
      const line = await this.#question(String(params.message), { kind: 'elicitation' });
      const [field = 'answer'] = Object.keys(asParams(asParams(params.requestedSchema).properties));
      return { action: 'accept', content: { [field]: line } };
    }
    throw new RpcError(METHOD_NOT_FOUND, `a terminal has no ${method}`);
  }

  async #question(label: string, fields: Params): Promise<string> {
    write(`\n${bold('?')} ${label} `);
    this.#report('agent_needs_input', { label, ...fields });
    const line = await new Promise<string>((resolve) => {
      this.#answer = resolve;
    });
    this.#report('agent_running');
    return line;
  }

  #reportStart(): void {
    this.#report('session_start', { piSessionId: this.#sessionId, cwd: process.cwd() });
  }

  #report(type: string, fields: Params = {}): void {
    const sessionId = process.env[LIFECYCLE_SESSION_VARIABLE];
    if (!this.options.reports || !sessionId) return;
    const record = Buffer.from(JSON.stringify({ type, sessionId, ...fields })).toString('base64');
    write(`${OSC_PREFIX}${record}${OSC_TERMINATOR}`);
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

function leave(status: number, message = ''): never {
  write(`${LEAVE_FULL_SCREEN}${message && `${message}\n`}`);
  process.exit(status);
}
