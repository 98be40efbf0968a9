// The subagents (child sessions) that the agent has announced, and their parent sessions.
import { isDeepStrictEqual } from 'node:util';
import {
  readSubagentDirectedMessage,
  stripCurrentSubagentSnapshot,
  type SubagentAssociation,
  type SubagentNotification,
} from '@/shared/acp/subagents';

export type AnnounceResult = 'announced' | 'updated' | 'duplicate' | 'conflict';

interface Registration {
  parentSessionId: string;
  latestUpdate: SubagentAssociation;
}

/** The state of a parent's children before its history was replayed. */
export interface RegistryCheckpoint {
  parentSessionId: string;
  parentWasRegistered: boolean;
  children: Map<string, SubagentAssociation>;
}

export class SubagentRegistry {
  private readonly registrations = new Map<string, Registration>();
  /** A parent stays here until it is cleared, even after its children are gone. */
  private readonly registeredParentSessionIds = new Set<string>();

  announce(parentSessionId: string, update: SubagentAssociation): AnnounceResult {
    const known = this.registrations.get(update.sessionId);
    if (known && known.parentSessionId !== parentSessionId) return 'conflict';
    this.registeredParentSessionIds.add(parentSessionId);
    if (!known) {
      this.registrations.set(update.sessionId, { parentSessionId, latestUpdate: update });
      return 'announced';
    }
    if (isDeepStrictEqual(known.latestUpdate, update)) return 'duplicate';
    known.latestUpdate = { ...known.latestUpdate, ...update };
    return 'updated';
  }

  getParentSessionId(childSessionId: string): string | undefined {
    return this.registrations.get(childSessionId)?.parentSessionId;
  }

  getLatestUpdate(childSessionId: string): SubagentAssociation | undefined {
    return this.registrations.get(childSessionId)?.latestUpdate;
  }

  /** True for a message that a parent sends to one of its own registered children. */
  isParentDirectedMessage(notification: SubagentNotification): boolean {
    const identity = readSubagentDirectedMessage(notification);
    return identity !== undefined && this.getParentSessionId(identity.childSessionId) === notification.sessionId;
  }

  /** In the order in which they were announced. */
  childSessionIds(parentSessionId: string): string[] {
    return [...this.registrations].filter(([, child]) => child.parentSessionId === parentSessionId).map(([id]) => id);
  }

  get hasRegistrations(): boolean {
    return this.registrations.size > 0;
  }

  get parentSessionIds(): string[] {
    return [...this.registeredParentSessionIds];
  }

  hasParentSession(parentSessionId: string): boolean {
    return this.registeredParentSessionIds.has(parentSessionId);
  }

  /** A replayed history doesn't contain the children's current state, so the known state is removed first. */
  beginParentReplay(parentSessionId: string): RegistryCheckpoint {
    const children = new Map<string, SubagentAssociation>();
    for (const childId of this.childSessionIds(parentSessionId)) {
      const child = this.registrations.get(childId)!;
      child.latestUpdate = stripCurrentSubagentSnapshot(child.latestUpdate);
      children.set(childId, child.latestUpdate);
    }
    return { parentSessionId, parentWasRegistered: this.hasParentSession(parentSessionId), children };
  }

  restoreParentReplay({ parentSessionId, parentWasRegistered, children }: RegistryCheckpoint): void {
    for (const childId of this.childSessionIds(parentSessionId)) {
      if (!children.has(childId)) this.registrations.delete(childId);
    }
    for (const [childId, latestUpdate] of children) this.registrations.set(childId, { parentSessionId, latestUpdate });
    if (parentWasRegistered) this.registeredParentSessionIds.add(parentSessionId);
    else this.registeredParentSessionIds.delete(parentSessionId);
  }

  clear(): void {
    this.registrations.clear();
    this.registeredParentSessionIds.clear();
  }

  clearParent(parentSessionId: string): void {
    for (const childId of this.childSessionIds(parentSessionId)) this.registrations.delete(childId);
    this.registeredParentSessionIds.delete(parentSessionId);
  }
}
