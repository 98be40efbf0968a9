// The desktop configuration for components: read anew for each one that appears, and after every change.
import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { DesktopConfig, DesktopConfigPatch } from '@/shared/types/config';
import { resolveChatDefaults, resolveCodeDefaults, resolveRemoteWorkspacePreference } from './configDefaults';
import { withoutWords } from './errorMessage';
import { ipc } from './ipc';
import { queryClient } from './queryClient';

const QUERY_KEY = ['config'];

async function readConfig(): Promise<DesktopConfig> {
  try {
    return await ipc.getConfig();
  } catch (error) {
    console.error('[useConfig] failed to load config', withoutWords(error));
    throw error;
  }
}

/** Resolves once the cache holds what is configured now. A read that is under way may be older than the change. */
export async function refreshConfig(): Promise<void> {
  await queryClient.cancelQueries({ queryKey: QUERY_KEY });
  await queryClient.invalidateQueries({ queryKey: QUERY_KEY, refetchType: 'all' });
}

/** Resolves once components have the new configuration. */
export async function saveConfig(patch: DesktopConfigPatch): Promise<void> {
  await ipc.updateConfig(patch);
  await refreshConfig();
}

export function useConfig({ enabled = true }: { enabled?: boolean } = {}) {
  const { data: config, isLoading } = useQuery(
    // A composer that opens must not begin a session with other defaults than the user's until its own read has answered.
    { queryKey: QUERY_KEY, queryFn: readConfig, gcTime: Infinity, enabled },
    queryClient,
  );
  return {
    config,
    chatDefaults: useMemo(() => resolveChatDefaults(config), [config]),
    codeDefaults: useMemo(() => resolveCodeDefaults(config), [config]),
    remoteWorkspace: resolveRemoteWorkspacePreference(config),
    /** The first read is under way. */
    loading: isLoading,
  };
}
