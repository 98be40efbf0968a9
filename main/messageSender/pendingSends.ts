// Keeps track of the user's prompts, from the moment they are sent until their session is free for the next one. A
// session has only one at a time.
import type { SessionConfig } from '@/shared/types/message';
import type { UserChatMessage } from '@/shared/types/transcript';
import type { StreamContext } from './streamContext';

export class PendingSends {
  private readonly sends = new Map<string, PendingSend>();

  /** Call this only if the session's previous send has ended. */
  begin(sessionId: string, config: SessionConfig, prompt?: UserChatMessage): PendingSend {
    const send = new PendingSend(sessionId, config, prompt, () => this.sends.delete(sessionId));
    this.sends.set(sessionId, send);
    return send;
  }

  get(sessionId: string): PendingSend | undefined {
    return this.sends.get(sessionId);
  }

  turnOf(sessionId: string): StreamContext | undefined {
    return this.sends.get(sessionId)?.turn;
  }

  /** Whether the session has a send that the page has been notified of. */
  isAnnounced(sessionId: string): boolean {
    return this.sends.get(sessionId)?.isAnnounced ?? false;
  }

  get all(): PendingSend[] {
    return [...this.sends.values()];
  }
}

/** A send that has not returned yet. Its session is being started, then the page is notified, then the turn runs. */
export class PendingSend {
  private stage: 'starting' | 'announced' | StreamContext = 'starting';
  /** Aborted as soon as the user stops the session, whatever the send is doing then. */
  readonly abort = new AbortController();
  private markEnded = () => {};
  /** Resolves when the session is free for the next send. */
  readonly ended = new Promise<void>((resolve) => (this.markEnded = resolve));
  /** The page has been told that the turn has failed, and may send the next prompt before this send has ended. */
  hasFailed = false;
  /** Allows restarts of the agent again. Set while the send prevents them; as soon as the turn runs, the turn does. */
  allowRestarts?: () => Promise<void>;

  constructor(
    readonly sessionId: string,
    /** The settings that the prompt runs with. They change when the user makes another choice. */
    readonly config: SessionConfig,
    /** The prompt, if it came from a composer and hasn't returned there. The record contains it once the turn begins. */
    public prompt: UserChatMessage | undefined,
    private readonly onEnd: () => void,
  ) {}

  /** Whether the page has been notified that the session is working. */
  get isAnnounced(): boolean {
    return this.stage !== 'starting';
  }

  /** The running turn. Unset until the agent receives the prompt, and again once the turn's messages are stored. */
  get turn(): StreamContext | undefined {
    return typeof this.stage === 'object' ? this.stage : undefined;
  }

  announce(): void {
    this.stage = 'announced';
  }

  beginTurn(turn: StreamContext): void {
    this.stage = turn;
  }

  endTurn(): void {
    this.stage = 'announced';
  }

  /** The agent has begun an unprompted turn. What was announced to the page now belongs to that turn. */
  yieldToAgentRun(): void {
    this.stage = 'starting';
  }

  end(): void {
    this.onEnd();
    this.markEnded();
  }
}
