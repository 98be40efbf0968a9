// The desktop configuration for components. It is read again for each new component and after every change.
import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { DesktopConfig, DesktopConfigPatch } from '@/shared/types/config';
import { resolveChatDefaults, resolveCodeDefaults, resolveRemoteWorkspacePreference } from './configDefaults';
import { loggableError } from './errorMessage';
import { ipc } from './ipc';
import { queryClient } from './queryClient';

const QUERY_KEY = ['config'];

async function readConfig(): Promise<DesktopConfig> {
  try {
    return await ipc.getConfig();
  } catch (error) {
    console.error('[useConfig] failed to load config', loggableError(error));
    throw error;
  }
}

/**
 * Resolves when the cache contains the current configuration. A read that is already running may have missed the
 * change, so it is cancelled.
 */
export async function refreshConfig(): Promise<void> {
  await queryClient.cancelQueries({ queryKey: QUERY_KEY });
  await queryClient.invalidateQueries({ queryKey: QUERY_KEY, refetchType: 'all' });
}

/** Resolves when components have received the new configuration. */
export async function saveConfig(patch: DesktopConfigPatch): Promise<void> {
  await ipc.updateConfig(patch);
  await refreshConfig();
}

export function useConfig({ enabled = true }: { enabled?: boolean } = {}) {
  const { data: config, isLoading } = useQuery(
    // Never evicted: otherwise a composer that opens could start a session with the built-in defaults while the read
    // runs.
    { queryKey: QUERY_KEY, queryFn: readConfig, gcTime: Infinity, enabled },
    queryClient,
  );
  return {
    config,
    chatDefaults: useMemo(() => resolveChatDefaults(config), [config]),
    codeDefaults: useMemo(() => resolveCodeDefaults(config), [config]),
    remoteWorkspace: resolveRemoteWorkspacePreference(config),
    /** Whether the first read is still running. */
    loading: isLoading,
  };
}
