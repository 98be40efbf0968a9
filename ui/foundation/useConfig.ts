// The desktop configuration for components: read when it is first needed and again after every change.
import { useCallback, useEffect, useMemo, useState } from 'react';
import type { DesktopConfig, DesktopConfigPatch } from '@/shared/types/config';
import { resolveChatDefaults, resolveCodeDefaults } from './configDefaults';
import { ipc } from './ipc';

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
        setConfig(next);
      } catch (error) {
        console.error('[useConfig] failed to load config', error);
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

  return {
    config,
    chatDefaults: useMemo(() => resolveChatDefaults(config), [config]),
    codeDefaults: useMemo(() => resolveCodeDefaults(config), [config]),
    /** The first read is under way. */
    loading: enabled && !settled,
    saveConfig: useCallback((patch: DesktopConfigPatch) => ipc.updateConfig(patch), []),
  };
}
