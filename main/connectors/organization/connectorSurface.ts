// Remembers which of the organization's connectors the user was connected to, and makes the agent load its new tools.

export interface OrgConnectorSurface {
  /** Returns whether the set has changed since the last call. Always false on the first call. */
  update(connectedIds: readonly string[]): boolean;
  /** Treats the next call as the first one. */
  invalidate(): void;
  /** Makes the agent load the gateway's current tools. If this fails, the next `update` returns true. */
  reload(): Promise<void>;
}

export function createOrgConnectorSurface(reloadGateway: () => Promise<void>): OrgConnectorSurface {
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
    async reload() {
      try {
        await reloadGateway();
      } catch (error) {
        seen = '';
        throw error;
      }
    },
  };
}
