// Which of the organization's connectors the user was last seen connected to: a change means new tools for the agent.

export interface OrgConnectorSurface {
  /** Whether the set differs from the one seen before; never at first. */
  update(connectedIds: readonly string[]): boolean;
  /** The next set counts as the first one. */
  invalidate(): void;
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
  };
}
