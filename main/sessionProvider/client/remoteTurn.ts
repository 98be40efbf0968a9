// Follows a turn that has lost its connection but continues in the workspace. The agent doesn't report how it ends, so
// the turn counts as over when the agent has been quiet for a while and none of its tool calls is running.
import { isSettled } from '@/shared/acp/protocol';
import type { StreamCallbacks, ToolCallParams } from '../types';
import { withActivity } from './streamActivity';

/** Models usually need less time to start an answer. */
export const REMOTE_TURN_QUIET_MS = 15_000;

export class RemoteTurn {
  /** Keyed by the id of the tool call. */
  private readonly runningCalls = new Map<string, ToolCallParams>();
  private timer: NodeJS.Timeout | undefined;
  private onOver = () => {};

  /** Receives the history when the conversation is loaded, and learns from it which calls are still running. */
  readonly history: StreamCallbacks = {
    onToolCall: (id, call) => this.track(id, call),
    onToolCallUpdate: (id, update) => this.track(id, update),
  };

  /** Returns callbacks that pass everything on to the session's own and also follow the turn. */
  follow(callbacks: StreamCallbacks, onOver: () => void): StreamCallbacks {
    this.onOver = onOver;
    const tracked = (callback: StreamCallbacks['onToolCall']) => (id: string, call: ToolCallParams) => {
      this.track(id, call);
      callback?.(id, call);
    };
    const { onToolCall, onToolCallUpdate } = callbacks;
    return withActivity(
      { ...callbacks, onToolCall: tracked(onToolCall), onToolCallUpdate: tracked(onToolCallUpdate) },
      () => this.onActivity(),
    );
  }

  /** Shows the running calls as running again, because they were marked as ended when the connection was lost. */
  resume(callbacks: StreamCallbacks | undefined): void {
    this.onActivity();
    for (const [id, call] of [...this.runningCalls]) callbacks?.onToolCall?.(id, call);
  }

  /** Resets the state. If the turn is followed again, the history is loaded first and contains the running calls. */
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
    if (this.timer) this.timer.refresh();
    else this.timer = setTimeout(() => this.onQuiet(), REMOTE_TURN_QUIET_MS);
  }

  private onQuiet(): void {
    if (this.runningCalls.size > 0) return;
    this.forget();
    this.onOver();
  }
}
