// While a session is loaded, the agent replays its history, including that of its subagents. The subagents' events are
// held here. They are delivered together if the load succeeds, and dropped if it fails.
import { SESSION_UPDATE } from '@/shared/acp/protocol';
import {
  readSubagentDirectedMessage,
  stripCurrentSubagentSnapshot,
  type SubagentAssociation,
  type SubagentDirectedMessage,
  subagentDirectedMessageKey,
} from '@/shared/acp/subagents';
import type { SessionCallbacks, SessionNotification } from '../types';
import type { RegistryCheckpoint, SubagentRegistry } from './subagentRegistry';

interface ReplayAttempt {
  id: number;
  source: AbortSignal | undefined;
  registrySnapshot: RegistryCheckpoint;
  updates: SubagentAssociation[];
  notifications: SessionNotification[];
  parentDirectedMessages: Map<string, { identity: SubagentDirectedMessage; notification: SessionNotification }>;
}

/** All connections share one sequence, so that a number identifies one attempt. */
let replayAttemptSequence = 0;

export class SubagentRequestLifecycle {
  private readonly attempts = new Map<string, ReplayAttempt>();

  constructor(
    private readonly registry: SubagentRegistry,
    private readonly callbacks: SessionCallbacks,
  ) {}

  /** Reserves a number before loading begins, so that the events of the replay can be matched to the start. */
  nextAttempt(_parentSessionId: string): number {
    replayAttemptSequence += 1;
    return replayAttemptSequence;
  }

  begin(parentSessionId: string, reservedAttempt?: number, source?: AbortSignal): void {
    if (this.attempts.has(parentSessionId)) {
      throw new Error(`A subagent replay is already active for ${parentSessionId}`);
    }
    const id = reservedAttempt ?? this.nextAttempt(parentSessionId);
    replayAttemptSequence = Math.max(replayAttemptSequence, id);
    this.attempts.set(parentSessionId, {
      id,
      source,
      registrySnapshot: this.registry.beginParentReplay(parentSessionId),
      updates: [],
      notifications: [],
      parentDirectedMessages: new Map(),
    });
    this.callbacks.onSubagentReplayStarted?.(parentSessionId, id, source);
  }

  /** Called when a start was abandoned after it had reserved its number. */
  discard(parentSessionId: string, replayAttempt: number): void {
    this.callbacks.onSubagentReplayAbandoned?.(parentSessionId, replayAttempt);
  }

  /** Returns true if the notification is held and must not be dispatched. */
  capture(notification: SessionNotification): boolean {
    if (this.attempts.size === 0) return false;
    const { sessionId, update } = notification;
    const own = this.attempts.get(sessionId);
    if (own && update.sessionUpdate === SESSION_UPDATE.subagent) {
      const { sessionUpdate: _kind, ...announced } = update;
      const association = stripCurrentSubagentSnapshot(announced as unknown as SubagentAssociation);
      if (this.registry.announce(sessionId, association) !== 'conflict') own.updates.push(association);
      return true;
    }
    if (own && this.registry.isParentDirectedMessage(notification)) {
      const identity = readSubagentDirectedMessage(notification)!;
      const key = subagentDirectedMessageKey(identity);
      if (!own.parentDirectedMessages.has(key)) own.parentDirectedMessages.set(key, { identity, notification });
      return true;
    }
    const parentSessionId = this.registry.getParentSessionId(sessionId);
    const parents = parentSessionId === undefined ? undefined : this.attempts.get(parentSessionId);
    parents?.notifications.push(notification);
    return parents !== undefined;
  }

  commit(parentSessionId: string): void {
    const attempt = this.close(parentSessionId);
    if (!attempt) return;
    const directed = [...attempt.parentDirectedMessages.values()];
    const { updates, notifications, id, source } = attempt;
    const directedMessages = directed.map(({ identity }) => identity);
    this.callbacks.onSubagentReplayCommitted?.(
      parentSessionId,
      { updates, notifications, directedMessages },
      id,
      source,
    );
    for (const { notification } of directed)
      this.callbacks.onSubagentNotification(parentSessionId, notification, source);
  }

  rollback(parentSessionId: string): void {
    const attempt = this.close(parentSessionId);
    if (!attempt) return;
    this.registry.restoreParentReplay(attempt.registrySnapshot);
    this.callbacks.onSubagentReplayRolledBack?.(parentSessionId, attempt.id, attempt.source);
  }

  async run<T>(
    parentSessionId: string,
    operation: () => Promise<T>,
    reservedAttempt?: number,
    source?: AbortSignal,
  ): Promise<T> {
    this.begin(parentSessionId, reservedAttempt, source);
    let result: T;
    try {
      result = await operation();
    } catch (error) {
      this.rollback(parentSessionId);
      throw error;
    }
    this.commit(parentSessionId);
    return result;
  }

  private close(parentSessionId: string): ReplayAttempt | undefined {
    const attempt = this.attempts.get(parentSessionId);
    this.attempts.delete(parentSessionId);
    return attempt;
  }
}
