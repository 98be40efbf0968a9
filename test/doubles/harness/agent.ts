// The protocol side of the scripted agent: its capabilities, its sessions and its responses.
import { randomUUID } from 'node:crypto';
import { isAbsolute } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { PERMISSION_MODE_OPTION_ID } from '@/shared/acp/configOptions';
import { ACP_AUTH_ERROR_CODE, ACP_PROTOCOL_VERSION, SESSION_UPDATE } from '@/shared/acp/protocol';
import { SUBAGENT_RECORD_TYPE } from '@/shared/acp/sessionLog';
import {
  AGENT_CAPABILITY,
  AUTH_METHOD_AGENT,
  AUTH_METHOD_SSO,
  MODEL_THINKING_VERSION,
  REATTACH_MID_TURN_META_KEY,
} from '@/shared/acp/vendor';
import { Account } from './account';
import { passGate } from './gate';
import { readLines, SessionLog, type LogLine } from './log';
import { McpServers } from './mcp/servers';
import { asParams, INVALID_PARAMS, METHOD_NOT_FOUND, Peer, RpcError, type Params } from './rpc';
import { chooseScene } from './scenarios';
import { readScript, record } from './script';
import { Session, type SessionSetup } from './session';
import { type ScriptedAgent, Turn, TurnEnd } from './turn';
import { vendorRequests } from './vendorRequests';

export const AGENT_VERSION = '1.28.1';

type Answer = (params: Params) => unknown;

/**
 * Lets a script remove a default capability by setting it to null, since the script's values are
 * spread over the defaults first.
 */
const withoutNulls = (record: Params) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null));

/**
 * Requests pass through `#request`, which lets the script intervene before it looks up the method
 * in `#answers`. A prompt becomes a `Turn`, which `play` runs and which `session.turn` holds until
 * it ends. That field decides whether a prompt, a load or a cancellation finds the session busy.
 */
export class Agent implements ScriptedAgent {
  readonly peer: Peer;
  readonly mcp = new McpServers();
  readonly sessions = new Map<string, Session>();
  readonly account = new Account();
  /**
   * The client's capabilities. Undefined until `initialize`, which is how `#request` detects
   * requests that come too early.
   */
  #client: Params | undefined;
  /**
   * Counts accepted prompts across all sessions, as the index into the script's `prompts`.
   */
  #promptCount = 0;

  constructor(
    private readonly skillRoots: string[],
    input: Readable = process.stdin,
    output: Writable = process.stdout,
  ) {
    this.peer = new Peer(input, output, {
      received: (message) => record({ event: 'message', ...message }),
      request: (method, params) => this.#request(method, params),
      notification: (method, params) => {
        // Ignore unknown sessions: a notification has no response that could report the error.
        const session = this.sessions.get(String(params.sessionId));
        if (method === 'session/cancel' && session) this.#cancel(session);
      },
    });
  }

  update(sessionId: string, update: Params): void {
    this.peer.notify('session/update', { sessionId, update });
  }

  /** True if the client declared the capability, for example `fs.readTextFile`. An empty object counts as declared. */
  clientSupports(...path: string[]): boolean {
    // Follows the path one key at a time. For `fs.readTextFile`, it reads `fs` from the
    // capabilities and then `readTextFile` from that.
    let value: unknown = this.#client;
    for (const key of path) value = asParams(value)[key];
    return Boolean(value);
  }

  session(params: Params): Session {
    const session = this.sessions.get(String(params.sessionId));
    if (!session) throw new RpcError(INVALID_PARAMS, `no such session: ${String(params.sessionId)}`);
    return session;
  }

  /**
   * The script is read for each request, so a test can change the behavior of a running agent. A
   * delay and a gate come first and can be combined with any of the endings below. Without a
   * scripted ending, the real answer follows.
   */
  async #request(method: string, params: Params): Promise<unknown> {
    const scripted = readScript().methods?.[method];
    if (scripted?.delayMs) await new Promise((done) => setTimeout(done, scripted.delayMs));
    if (scripted?.gate) await passGate(scripted.gate);
    // This promise never settles, so the request gets no response.
    if (scripted?.never) await new Promise(() => {});
    if (scripted?.error) throw new RpcError(scripted.error.code, scripted.error.message, scripted.error.data);
    // Checks for the key and not for the value, so that a script can also respond with null or
    // false.
    if (scripted && 'result' in scripted) return scripted.result;
    const answer = this.#answers[method];
    if (!answer) throw new RpcError(METHOD_NOT_FOUND, `unknown method: ${method}`);
    // Comes after the scripted endings, so these work even before `initialize`.
    if (!this.#client && method !== 'initialize') throw new RpcError(-32600, `${method} came before initialize`);
    return answer(params);
  }

  /**
   * Field initializers run before the constructor's body, so `peer` is not yet set when
   * `vendorRequests(this)` is called. The functions it returns may use `peer`, but the call itself
   * must not.
   */
  readonly #answers: Record<string, Answer> = {
    initialize: (params) => this.#initialize(params),
    authenticate: ({ methodId }) => this.account.signIn(String(methodId)),
    logout: () => this.account.signOut(),
    'session/new': (params) => {
      const session = new Session(randomUUID(), workingDirectory(params), setup(params));
      return this.#open(session);
    },
    'session/load': (params) => this.#load(params),
    'session/prompt': (params) => this.#prompt(this.session(params), params),
    'session/close': (params) => {
      const session = this.session(params);
      // Cancel while the session is still known. Once it is deleted, a `session/cancel` for it
      // would be ignored.
      this.#cancel(session);
      this.sessions.delete(session.id);
    },
    'session/set_config_option': (params) => {
      const session = this.session(params);
      session.setOption(params.configId, params.value);
      return { configOptions: session.configOptions() };
    },
    'session/set_mode': (params) => {
      const session = this.session(params);
      session.setOption(PERMISSION_MODE_OPTION_ID, params.modeId);
      this.update(session.id, { sessionUpdate: 'current_mode_update', currentModeId: params.modeId });
    },
    ...vendorRequests(this),
  };

  #initialize({ protocolVersion, clientCapabilities }: Params): unknown {
    if (typeof protocolVersion !== 'number') throw new RpcError(INVALID_PARAMS, 'protocolVersion is missing');
    // Must be set before the capabilities are put together, because `clientSupports` reads it.
    this.#client = asParams(clientCapabilities);
    const script = readScript();
    // The script's entries come last, so they override the defaults, and null removes one. The `||
    // null` below turns an undeclared `sso_credential` into a missing entry instead of false.
    const vexel = withoutNulls({
      [AGENT_CAPABILITY.steering]: true,
      [AGENT_CAPABILITY.compact]: true,
      [AGENT_CAPABILITY.compactAbort]: true,
      [AGENT_CAPABILITY.setSessionTitle]: true,
      [AGENT_CAPABILITY.feedback]: true,
      [AGENT_CAPABILITY.memoryStatus]: true,
      [AGENT_CAPABILITY.setMemoryEnabled]: true,
      [AGENT_CAPABILITY.listResources]: true,
      [AGENT_CAPABILITY.modelThinking]: MODEL_THINKING_VERSION,
      [AGENT_CAPABILITY.sso]: true,
      // The credential is exported only to clients that ask for it.
      [AGENT_CAPABILITY.ssoCredential]: this.clientSupports('_meta', 'vexel', 'sso_credential') || null,
      ...script.vendorCapabilities,
    });
    return {
      protocolVersion: ACP_PROTOCOL_VERSION,
      agentInfo: { name: 'vexel', title: 'Scripted agent', version: AGENT_VERSION },
      authMethods: script.authMethods ?? [
        { id: AUTH_METHOD_AGENT, name: 'Sign in with an API key' },
        { id: AUTH_METHOD_SSO, name: 'Single sign-on' },
        ...(script.regions ?? []).flatMap((region) =>
          [AUTH_METHOD_AGENT, AUTH_METHOD_SSO].map((id) => ({ id: `${id}-${region}`, name: `Sign in (${region})` })),
        ),
      ],
      agentCapabilities: withoutNulls({
        loadSession: true,
        promptCapabilities: { image: true, embeddedContext: true },
        mcpCapabilities: { http: true, sse: false },
        auth: { logout: {} },
        sessionCapabilities: { close: {} },
        _meta: { vexel },
        ...script.capabilities,
      }),
    };
  }

  /**
   * Makes the session known before the client gets its id, so the client's next request finds it.
   * A session that was already open under the same id is replaced.
   */
  #open(session: Session): unknown {
    this.sessions.set(session.id, session);
    // The client learns the session's id from the response, so the commands must come later.
    setImmediate(() => this.update(session.id, session.commands(this.skillRoots) as Params));
    return { sessionId: session.id, configOptions: session.configOptions() };
  }

  /**
   * Distinguishes three cases. A session with a running turn is kept and only its client is
   * brought up to date, provided that the client asked for this. Otherwise a new `Session` is
   * built from the log and replaces an idle one. An id that is neither logged nor open is an
   * error.
   */
  #load(params: Params): unknown {
    const id = String(params.sessionId);
    const cwd = workingDirectory(params);
    const open = this.sessions.get(id);
    const found = SessionLog.find(id, cwd);
    if (open?.turn) {
      if (asParams(params._meta)[REATTACH_MID_TURN_META_KEY] !== true)
        throw new RpcError(-32603, `session ${id} has a turn in progress; cancel it first`);
      // Send the history and the unfinished reply. The next updates of the running turn continue from there.
      this.#replay(id, [...(found?.lines ?? []), open.turn.unfinishedReply()]);
      // Queued before `#open` queues the commands, so the open requests are repeated first, and
      // both happen after this function has returned.
      setImmediate(() => this.peer.repeatRequests());
      return this.#open(open);
    }
    if (!found && !open) throw new RpcError(-32002, `no such conversation: ${id}`);
    const session = new Session(id, cwd, setup(params), found?.log);
    session.restore(found?.lines ?? []);
    this.#replay(id, found?.lines ?? []);
    return this.#open(session);
  }

  /** Sends a stored conversation again as updates, with its subagents' updates in the right places. */
  #replay(sessionId: string, lines: LogLine[]): void {
    // Maps the id of the tool call that started a subagent to the subagent's session id. The tool
    // result further down uses it to link to that session.
    const children = new Map<unknown, unknown>();
    for (const line of lines) {
      if (line.customType === SUBAGENT_RECORD_TYPE && this.clientSupports('subagents')) {
        const { id, toolCallId, status, description, sessionFile } = asParams(line.data);
        // A subagent can have several records, for example one when it starts and one when it
        // ends. Only the first one announces it.
        if (!children.has(toolCallId))
          this.update(sessionId, { sessionUpdate: SESSION_UPDATE.subagent, sessionId: id, title: description });
        children.set(toolCallId, id);
        // The subagent's own log is replayed once its record shows that it is no longer running.
        // The recursion also covers subagents of subagents.
        if (status !== 'running') this.#replay(String(id), readLines(String(sessionFile)));
        continue;
      }
      const message = asParams(line.message);
      // Content that is not a list gives no blocks, so such a message produces no text updates.
      const blocks = Array.isArray(message.content) ? (message.content as Params[]) : [];
      for (const block of blocks) {
        const chunk = (sessionUpdate: string, text: unknown) =>
          this.update(sessionId, { sessionUpdate, messageId: line.id, content: { type: 'text', text } });
        if (message.role === 'user' && block.type === 'text') chunk(SESSION_UPDATE.userMessageChunk, block.text);
        if (message.role === 'assistant' && block.type === 'text') chunk(SESSION_UPDATE.agentMessageChunk, block.text);
        if (block.type === 'thinking') chunk(SESSION_UPDATE.agentThoughtChunk, block.thinking);
        if (block.type === 'toolCall') {
          this.update(sessionId, {
            sessionUpdate: SESSION_UPDATE.toolCall,
            toolCallId: block.id,
            title: block.name,
            name: block.name,
            rawInput: block.arguments,
            status: 'pending',
          });
        }
      }
      // The call was sent as pending when its assistant message was replayed. This update
      // completes it and adds the link to the subagent's session, if it had one.
      if (message.role === 'toolResult') {
        this.update(sessionId, {
          sessionUpdate: SESSION_UPDATE.toolCallUpdate,
          toolCallId: message.toolCallId,
          status: message.isError ? 'failed' : 'completed',
          content: [
            ...blocks.map((content) => ({ type: 'content', content })),
            ...(children.has(message.toolCallId)
              ? [{ type: 'session', sessionId: children.get(message.toolCallId) }]
              : []),
          ],
        });
      }
    }
  }

  #cancel(session: Session): void {
    // Without this, steers that are still waiting would remain in the session after the cancelled
    // turn.
    session.steers = [];
    session.turn?.cancel();
  }

  async #prompt(session: Session, { prompt }: Params): Promise<unknown> {
    if (!Array.isArray(prompt) || prompt.length === 0)
      throw new RpcError(INVALID_PARAMS, 'prompt must be a list of content blocks');
    // From this check until `play` sets `session.turn` there must be no `await`. Otherwise a
    // second prompt could pass the check in between, and two turns would run in one session.
    if (session.turn) throw new RpcError(-32600, `session ${session.id} already has a prompt in progress`);
    if (!this.account.signedIn) throw new RpcError(ACP_AUTH_ERROR_CODE, 'Sign in to continue');
    const turn = new Turn(this, session, prompt as Params[]);
    const { prompts, replies } = readScript();
    // An entry for the prompt's position wins over a reply for its exact text. Rejected prompts do
    // not get this far, so they use up no position.
    const scripted = prompts?.[this.#promptCount] ?? replies?.[turn.text];
    this.#promptCount += 1;

    // The log keeps the blocks of pictures but not their `data`, which would make it large.
    const logged = (prompt as Params[]).map(({ data: _pictureBytes, ...block }) => block);
    session.log.append('message', { message: { role: 'user', content: logged, timestamp: Date.now() } });
    if (!session.title) {
      // The title is the first line of the trimmed text, cut to 60 characters. A prompt without
      // text gives an empty string, hence `||` and not `??`.
      session.rename(turn.text.trim().split('\n')[0]?.slice(0, 60) || 'New conversation');
      turn.update({ sessionUpdate: SESSION_UPDATE.sessionInfo, title: session.title });
    }
    const stopReason = await this.play(turn, chooseScene(turn, scripted));
    // A rough estimate of 200 tokens per turn plus one for every four characters. A prompt of 10
    // characters adds 203. The sum is capped at the size of the context.
    session.used = Math.min(session.size, session.used + 200 + Math.ceil(turn.text.length / 4));
    turn.update({ sessionUpdate: SESSION_UPDATE.usage, used: session.used, size: session.size });
    return { stopReason };
  }

  /** Runs a scene as the session's turn and returns the reason why it ended. */
  async play(turn: Turn, scene: (turn: Turn) => Promise<void>): Promise<string> {
    const { session } = turn;
    session.turn = turn;
    try {
      await scene(turn);
      // Steers that arrived during the scene are answered while the turn is still active, before
      // the reply is finished.
      await turn.answerSteers();
      turn.finishReply('stop');
      return 'end_turn';
    } catch (error) {
      if (!(error instanceof TurnEnd)) throw error;
      turn.finishReply(error.stopReason === 'cancelled' ? 'aborted' : 'stop');
      return error.stopReason;
    } finally {
      // Clears the field only if it still holds this turn, so that a turn which has taken its
      // place is not lost.
      if (session.turn === turn) session.turn = undefined;
    }
  }
}

function workingDirectory({ cwd }: Params): string {
  if (typeof cwd !== 'string' || !isAbsolute(cwd)) throw new RpcError(INVALID_PARAMS, 'cwd must be an absolute path');
  return cwd;
}

/**
 * A missing `mcpServers` is an error, but an empty list is accepted. The system prompt is left out
 * unless it is a string, so the key is then absent and not undefined.
 */
function setup({ mcpServers, _meta }: Params): SessionSetup {
  if (!Array.isArray(mcpServers)) throw new RpcError(INVALID_PARAMS, 'mcpServers must be a list');
  const { appendSystemPrompt } = asParams(asParams(_meta).vexel);
  return { mcpServers, ...(typeof appendSystemPrompt === 'string' && { systemPrompt: appendSystemPrompt }) };
}
