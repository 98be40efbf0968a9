// Follows the work of a remote agent that belongs to no prompt of the current connection: a turn that has lost its
// connection, or an unprompted one. The agent doesn't report the end of such a turn, and may be silent for minutes while
// it works. So whenever it is quiet, it is asked whether it has finished.
import { isSettled } from '@/shared/acp/protocol';
import type { StreamCallbacks, ToolCallParams } from '../types';
import { withActivity } from './streamActivity';

/** How long the agent is quiet before it is asked. As long as it stays quiet, each pause is twice as long as the last. */
export const FIRST_PAUSE_MS = 1000;
export const LONGEST_PAUSE_MS = 10_000;

export class RemoteTurn {
  /** Keyed by the id of the tool call. */
  private readonly runningCalls = new Map<string, ToolCallParams>();
  /** Set while the agent's work is followed. */
  private timer: NodeJS.Timeout | undefined;
  private pauseMs = FIRST_PAUSE_MS;

  /** `isOver` asks the agent. */
  constructor(
    private readonly isOver: () => Promise<boolean>,
    private readonly onOver: () => void,
  ) {}

  /** Receives the history when the conversation is loaded, and learns from it which calls are still running. */
  readonly history: StreamCallbacks = {
    onToolCall: (id, call) => this.track(id, call),
    onToolCallUpdate: (id, update) => this.track(id, update),
  };

  /** Whether the agent is working on something that isn't a prompt of the current connection. */
  get isFollowed(): boolean {
    return this.timer !== undefined;
  }

  /**
   * Returns callbacks that pass everything on and also follow the agent's work. The turn of a prompt is followed only
   * after it has lost its connection.
   */
  follow(callbacks: StreamCallbacks, hasPrompt = false): StreamCallbacks {
    return {
      ...withActivity(callbacks, () => {
        if (!hasPrompt || this.isFollowed) this.onActivity();
      }),
      onToolCallUpdate: (id, update) => {
        // A command that was handed off to the background also sends updates while the agent does nothing.
        if (this.isFollowed) this.onActivity();
        callbacks.onToolCallUpdate?.(id, update);
      },
    };
  }

  /** Also shows the running calls. The page lacks those that began without a connection, or shows them as ended. */
  resume(callbacks: StreamCallbacks | undefined): void {
    this.onActivity();
    for (const [id, call] of this.runningCalls) callbacks?.onToolCall?.(id, call);
    this.runningCalls.clear();
  }

  /** Stops following the agent's work. */
  forget(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.runningCalls.clear();
  }

  private track(id: string, call: ToolCallParams): void {
    // A call that was handed off outlives the turn.
    if (isSettled(call.status) || call.handoff) this.runningCalls.delete(id);
    else this.runningCalls.set(id, { ...this.runningCalls.get(id), ...call });
  }

  private onActivity(): void {
    // This runs for every token, and refreshing a timer is far cheaper than creating one.
    if (this.timer && this.pauseMs === FIRST_PAUSE_MS) this.timer.refresh();
    else this.askAfter(FIRST_PAUSE_MS);
  }

  private askAfter(pauseMs: number): void {
    clearTimeout(this.timer);
    this.pauseMs = pauseMs;
    const timer = setTimeout(async () => {
      const isOver = await this.isOver();
      // In the meantime, the user has stopped the agent or the connection was lost.
      if (this.timer !== timer) return;
      if (!isOver) return this.askAfter(Math.min(2 * pauseMs, LONGEST_PAUSE_MS));
      this.forget();
      this.onOver();
    }, pauseMs);
    this.timer = timer;
  }
}
