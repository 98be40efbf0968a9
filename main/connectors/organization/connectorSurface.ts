// Remembers which of the organization's connectors the user was connected to. A change means new tools for the agent.

export interface OrgConnectorSurface {
  /** Returns whether the set has changed since the last call. Always false on the first call. */
  update(connectedIds: readonly string[]): boolean;
  /** Treats the next call as the first one. */
  invalidate(): void;
  /** Call this if the agent could not load its new tools. The next `update` then returns true. */
  reloadFailed(): void;
}

export function createOrgConnectorSurface(): OrgConnectorSurface {
  let seen: string | undefined;
  return {
    update(connectedIds) {
      const previous = seen;
      seen = JSON.stringify([...new Set(connectedIds)].sort());
      return previous !== undefined && previous !== seen;
    },
    invalidate() {
      seen = undefined;
    },
    reloadFailed() {
      seen = '';
    },
  };
}
