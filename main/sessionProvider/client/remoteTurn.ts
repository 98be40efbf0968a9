// A turn that has lost its link goes on in the workspace, and the harness tells nobody how it ends. It counts as over
// when the agent has been quiet for a while and none of its tool calls runs.
import { isSettled } from '@/shared/acp/protocol';
import type { StreamCallbacks, ToolCallParams } from '../types';
import { withActivity } from './streamActivity';

/** Longer than a model takes to begin its answer, as a rule. */
export const REMOTE_TURN_QUIET_MS = 15_000;

export class RemoteTurn {
  /** By id. */
  private readonly runningCalls = new Map<string, ToolCallParams>();
  private timer: NodeJS.Timeout | undefined;
  private onOver = () => {};

  /** For the history that comes when the conversation is loaded: it tells which calls run. */
  readonly history: StreamCallbacks = {
    onToolCall: (id, call) => this.note(id, call),
    onToolCallUpdate: (id, update) => this.note(id, update),
  };

  /** The session's own callbacks, which get what the turn goes on to say. */
  follow(callbacks: StreamCallbacks, onOver: () => void): StreamCallbacks {
    this.onOver = onOver;
    const noted = (tell: StreamCallbacks['onToolCall']) => (id: string, call: ToolCallParams) => {
      this.note(id, call);
      tell?.(id, call);
    };
    const { onToolCall, onToolCallUpdate } = callbacks;
    return withActivity(
      { ...callbacks, onToolCall: noted(onToolCall), onToolCallUpdate: noted(onToolCallUpdate) },
      () => this.heard(),
    );
  }

  /** Shows the calls that run as running again: with the link they were given up. */
  resume(callbacks: StreamCallbacks | undefined): void {
    this.heard();
    for (const [id, call] of [...this.runningCalls]) callbacks?.onToolCall?.(id, call);
  }

  /** What comes next of it is a history, if anything. */
  forget(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.runningCalls.clear();
  }

  private note(id: string, call: ToolCallParams): void {
    // One that was handed off outlives the turn.
    if (isSettled(call.status) || call.handoff) this.runningCalls.delete(id);
    else this.runningCalls.set(id, { ...this.runningCalls.get(id), ...call });
  }

  private heard(): void {
    if (this.timer) this.timer.refresh();
    else this.timer = setTimeout(() => this.quiet(), REMOTE_TURN_QUIET_MS);
  }

  private quiet(): void {
    if (this.runningCalls.size > 0) return;
    this.forget();
    this.onOver();
  }
}
