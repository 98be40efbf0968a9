// The agent that responds on a simulated worker socket.
import { ACP_PROTOCOL_VERSION, SESSION_UPDATE } from '@/shared/acp/protocol';
import {
  AGENT_CAPABILITY,
  EXT_AGENT_ACTIVITY_NOTIFICATION,
  EXT_COMPACT_ABORT_METHOD,
  EXT_COMPACT_METHOD,
  EXT_FEEDBACK_METHOD,
  EXT_SET_SESSION_TITLE_METHOD,
  REATTACH_MID_TURN_META_KEY,
  VENDOR_KEY,
} from '@/shared/acp/vendor';
import { asText, isRecord } from '@/shared/utils/unknownValues';
import type { FakeWorkerSocket } from './fakeWorkerSocket';

/**
 * Parses each line that the application sends, finds a handler by method name, and writes JSON-RPC
 * messages to the socket's receiving side. Lines without a method and a string or numeric id are
 * ignored. Options switch failures and extra notifications on. The agent itself remembers only a
 * pending compaction, which a later abort request can finish. Titles live in a map that the caller
 * supplies, so they can outlast one socket.
 */
type Params = Record<string, unknown>;
type Id = string | number;

export interface ScriptedAgentOptions {
  /** The id to return for a new session. */
  sessionId?: string;
  /**
   * If this isn't set, a prompt counts as an unknown request: it gets an empty result with
   * `answerUnknown`, and otherwise no response.
   */
  answerPrompt?: boolean;
  /** Send usage data and a part of a reply before the response to a prompt. */
  emitPromptActivity?: boolean;
  /** Respond to all other requests with an empty result. */
  answerUnknown?: boolean;
  /** Called once for each compaction. If it returns true, the compaction runs until it is aborted. */
  holdCompact?: () => Promise<boolean>;
  /** The titles that were set, by session id. They are sent again when the session is loaded. */
  parkedTitle?: Map<string, string>;
  /**
   * Called after a stored title was sent again, with the parameters of that notification.
   */
  onTitleReplay?: (params: Params) => void;
  agentCapabilities?: Params;
  configOptions?: unknown[];
  failLoad?: boolean;
  /** Pretends that a turn is running. The conversation can then only be loaded with `REATTACH_MID_TURN_META_KEY`. */
  midTurn?: boolean;
  failConfigOption?: boolean;
}

const DEFAULT_CAPABILITIES = {
  loadSession: true,
  _meta: {
    [VENDOR_KEY]: {
      [AGENT_CAPABILITY.compact]: true,
      [AGENT_CAPABILITY.compactAbort]: true,
      [AGENT_CAPABILITY.setSessionTitle]: true,
      [AGENT_CAPABILITY.feedback]: true,
    },
  },
};

const COMPACTED = {
  summary: 'Retained setup steps and key decisions.',
  tokensBefore: 80_000,
  firstKeptEntryId: 'msg-1',
};

export function scriptAcpAgent(socket: FakeWorkerSocket, options: ScriptedAgentOptions = {}): void {
  const agent = new ScriptedAgent(socket, options);
  // Respond after the sending call has returned, as a real agent does.
  socket.onClientLine = (line) => queueMicrotask(() => agent.receive(line));
}

class ScriptedAgent {
  /**
   * The compaction that still owes a response. There is one slot for the whole agent, so a
   * compaction in one session also blocks those in others.
   */
  private parked: { id: Id; sessionId: unknown } | undefined;

  constructor(
    private readonly socket: FakeWorkerSocket,
    private readonly options: ScriptedAgentOptions,
  ) {}

  receive(line: string): void {
    const message = parseMessage(line);
    const id = message?.id;
    if (typeof message?.method !== 'string' || (typeof id !== 'string' && typeof id !== 'number')) return;
    const params = isRecord(message.params) ? message.params : {};
    const { answerPrompt, answerUnknown } = this.options;
    const answer = message.method === 'session/prompt' && !answerPrompt ? undefined : this.answers[message.method];
    if (answer) answer(id, params);
    else if (answerUnknown) this.succeed(id, {});
  }

  private readonly answers: Record<string, (id: Id, params: Params) => void> = {
    initialize: (id) =>
      this.succeed(id, {
        protocolVersion: ACP_PROTOCOL_VERSION,
        agentInfo: { name: 'vexel', version: '1.28.1' },
        agentCapabilities: this.options.agentCapabilities ?? DEFAULT_CAPABILITIES,
        authMethods: [],
      }),
    'session/new': (id) =>
      this.succeed(id, { sessionId: this.options.sessionId ?? 'acp-new', configOptions: this.configOptions() }),
    'session/load': (id, params) => this.load(id, params),
    'session/set_config_option': (id, { configId, value }) => {
      if (this.options.failConfigOption) this.fail(id, 'no such option');
      else this.succeed(id, { configOptions: [{ configId, currentValue: value, options: [] }] });
    },
    'session/prompt': (id, { sessionId }) => this.prompt(id, sessionId),
    // The promise can be dropped, because `compact` catches a failure of `holdCompact` and reports
    // it to the application itself.
    [EXT_COMPACT_METHOD]: (id, { sessionId }) => void this.compact(id, sessionId),
    [EXT_COMPACT_ABORT_METHOD]: (id, { sessionId }) => this.abortCompaction(id, sessionId),
    [EXT_FEEDBACK_METHOD]: (id) => this.succeed(id, { status: 'recorded' }),
    [EXT_SET_SESSION_TITLE_METHOD]: (id, params) => {
      const [sessionId, title] = [asText(params.sessionId), asText(params.title)];
      // A title is stored only if both values are text, but the request succeeds either way.
      if (sessionId !== undefined && title !== undefined) this.options.parkedTitle?.set(sessionId, title);
      this.succeed(id, {});
    },
  };

  private load(id: Id, { sessionId, _meta }: Params): void {
    const { failLoad, midTurn, parkedTitle, onTitleReplay } = this.options;
    if (failLoad) return this.fail(id, 'no such conversation');
    // Only the value `true` counts as consent to reattach. A missing or differently typed `_meta`
    // entry is refused.
    if (midTurn && !(isRecord(_meta) && _meta[REATTACH_MID_TURN_META_KEY] === true)) {
      return this.fail(id, `session ${String(sessionId)} has a turn in progress; cancel it first`);
    }
    // The response goes out before the title, so whoever waits for the load sees the title as a
    // later update.
    this.succeed(id, { configOptions: this.configOptions() });
    const title = parkedTitle?.get(String(sessionId));
    if (title === undefined) return;
    const replayed = { sessionId, update: { sessionUpdate: SESSION_UPDATE.sessionInfo, title } };
    this.notify('session/update', replayed);
    onTitleReplay?.(replayed);
  }

  private prompt(id: Id, sessionId: unknown): void {
    if (this.options.emitPromptActivity) {
      const update = (fields: Params) => this.notify('session/update', { sessionId, update: fields });
      update({ sessionUpdate: SESSION_UPDATE.usage, used: 80_000, size: 200_000 });
      update({
        sessionUpdate: SESSION_UPDATE.agentMessageChunk,
        messageId: `remote-message-${id}`,
        content: { type: 'text', text: 'Remote reply' },
      });
    }
    // Sent last, so that the usage data and the reply chunk arrive while the prompt is still
    // pending.
    this.succeed(id, { stopReason: 'end_turn' });
  }

  private async compact(id: Id, sessionId: unknown): Promise<void> {
    if (this.parked) return this.succeed(id, { status: 'failed' });
    // This object also serves as the compaction's identity in the check after the wait.
    const compaction = { id, sessionId };
    this.parked = compaction;
    this.activity(sessionId, { kind: 'compaction_start', reason: 'manual' });
    let isHeld: boolean | undefined;
    try {
      // No hook means false, so the compaction completes at once. `isHeld` stays undefined only if
      // the hook failed, which is how the code below tells the two apart.
      isHeld = (await this.options.holdCompact?.()) ?? false;
    } catch {
      // The failure is reported below.
    }
    // The compaction may have been aborted in the meantime.
    if (isHeld || this.parked !== compaction) return;
    this.parked = undefined;
    const end = isHeld === undefined ? { reason: 'failed' } : { reason: 'manual', result: COMPACTED };
    this.activity(sessionId, { kind: 'compaction_end', ...end });
    this.succeed(id, { status: isHeld === undefined ? 'failed' : 'completed' });
  }

  private abortCompaction(id: Id, sessionId: unknown): void {
    const { parked } = this;
    // Nothing is pending, so there is no end to announce and only the abort request gets a
    // response.
    if (!parked) return this.succeed(id, { status: 'notCompacting' });
    this.parked = undefined;
    this.activity(sessionId, { kind: 'compaction_end' });
    // Two requests are answered here. If request 3 started the compaction and request 5 aborts it,
    // 3 gets `cancelled` first, and then 5 gets `aborted`.
    this.succeed(parked.id, { status: 'cancelled' });
    this.succeed(id, { status: 'aborted' });
  }

  private configOptions(): unknown[] {
    return this.options.configOptions ?? [];
  }

  private activity(sessionId: unknown, fields: Params): void {
    this.notify(EXT_AGENT_ACTIVITY_NOTIFICATION, { sessionId, ...fields });
  }

  private notify(method: string, params: Params): void {
    this.send({ method, params });
  }

  private succeed(id: Id, result: Params): void {
    this.send({ id, result });
  }

  private fail(id: Id, message: string): void {
    this.send({ id, error: { code: -32000, message } });
  }

  private send(message: Params): void {
    // Each message ends with a newline, so a receiver that splits its input into lines sees a
    // complete one.
    this.socket.serverText(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  }
}

/** Returns undefined if the line isn't a JSON record. */
export function parseMessage(line: string): Params | undefined {
  // Malformed input must not throw, because `receive` runs in a microtask, where no caller could
  // catch the error.
  try {
    const message: unknown = JSON.parse(line);
    return isRecord(message) ? message : undefined;
  } catch {
    return undefined;
  }
}
