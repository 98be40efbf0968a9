// Finds out which session each process of the window belongs to, by asking the registered providers.

export type SessionTags = Map<number, { session_id: string }>;

const providers = new Map<string, () => SessionTags>();

export function setSessionTagProvider(key: string, provider: () => SessionTags): void {
  providers.set(key, provider);
}

export function clearSessionTagProviders(): void {
  providers.clear();
}

/** Returns the tags, keyed by process id. */
export function getSessionTags(): SessionTags {
  const tags: SessionTags = new Map();
  for (const provider of providers.values()) {
    try {
      for (const [pid, tag] of provider()) tags.set(pid, tag);
    } catch {
      // Omit the tags of this provider, but keep the others.
    }
  }
  return tags;
}
