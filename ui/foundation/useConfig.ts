// The desktop configuration for components: read when it is first needed and again after every change.
import { useCallback, useEffect, useMemo, useState } from 'react';
import type { DesktopConfig, DesktopConfigPatch } from '@/shared/types/config';
import { resolveChatDefaults, resolveCodeDefaults, resolveRemoteWorkspacePreference } from './configDefaults';
import { withoutWords } from './errorMessage';
import { ipc } from './ipc';

/** A composer that opens must not begin a session with other defaults than the user's until its own read has answered. */
let lastRead: DesktopConfig | undefined;

export function useConfig({ enabled = true }: { enabled?: boolean } = {}) {
  const [config, setConfig] = useState<DesktopConfig>();
  const [settled, setSettled] = useState(false);

  useEffect(() => {
    if (!enabled) return;
    let latestRead = 0;
    let shownRead = 0;
    let gone = false;
    const read = async () => {
      const ownRead = ++latestRead;
      try {
        const next = await ipc.getConfig();
        // Changes may follow each other faster than the replies come.
        if (gone || ownRead < shownRead) return;
        shownRead = ownRead;
        lastRead = next;
        setConfig(next);
      } catch (error) {
        console.error('[useConfig] failed to load config', withoutWords(error));
      }
      if (!gone) setSettled(true);
    };
    const unsubscribe = ipc.onMessage((event) => {
      if (event.type === 'configChanged') void read();
    });
    void read();
    return () => {
      gone = true;
      unsubscribe();
      setConfig(undefined);
      setSettled(false);
    };
  }, [enabled]);

  const known = config ?? lastRead;
  return {
    config,
    chatDefaults: useMemo(() => resolveChatDefaults(known), [known]),
    codeDefaults: useMemo(() => resolveCodeDefaults(known), [known]),
    remoteWorkspace: resolveRemoteWorkspacePreference(known),
    /** The first read is under way. */
    loading: enabled && !settled,
    saveConfig: useCallback((patch: DesktopConfigPatch) => ipc.updateConfig(patch), []),
  };
}
