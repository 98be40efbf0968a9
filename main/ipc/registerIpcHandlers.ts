// Registers all handler families, once, before the page is loaded.
import { subscribeToSessionMetaChanges } from '@/main/orchestration/sessionLists';
import { registerAnalyticsHandlers, registerOrganizationHandlers } from './accountHandlers';
import { registerAcpHandlers, registerTrustHandlers } from './agentHandlers';
import { registerArtifactHandlers } from './artifactHandlers';
import { registerFileSearchHandlers } from './attachmentHandlers';
import { registerAuthHandlers, registerOnboardingHandlers } from './authHandlers';
import { registerBrowserHandlers } from './browserHandlers';
import { registerCapabilityHandlers, registerMemoryResourceHandlers } from './capabilityHandlers';
import { registerCliTerminalHandlers } from './cliTerminalHandlers';
import { registerConnectorHandlers } from './connectorHandlers';
import { registerDesktopHandlers, registerFilePickerHandlers } from './desktopHandlers';
import { registerDiagnosticsHandlers } from './diagnosticsHandlers';
import { registerFileExplorerHandlers } from './fileExplorerHandlers';
import { registerGitHandlers } from './gitHandlers';
import { registerImportHandlers } from './importHandlers';
import { registerMcpHandlers } from './mcpHandlers';
import { registerMessageHandlers } from './messageHandlers';
import { registerOrgConnectorHandlers } from './orgConnectorHandlers';
import { registerCommandDiscoveryHandlers, registerProjectHandlers } from './projectHandlers';
import { registerRemoteWorkspaceHandlers } from './remoteWorkspaceHandlers';
import { registerScheduledTaskHandlers } from './scheduledTaskHandlers';
import type { IpcServices } from './services';
import { registerSessionHandlers, registerSessionListHandlers } from './sessionHandlers';
import { registerSessionSearchHandlers } from './sessionSearchHandlers';
import { registerSettingsHandlers, registerUiStateHandlers } from './settingsHandlers';
import { registerSkillHandlers } from './skillHandlers';
import { registerSystemHandlers } from './systemHandlers';
import { registerLifecycleHandlers, registerTabStateHandlers } from './tabHandlers';
import { registerTerminalHandlers } from './terminalHandlers';
import { registerUnsentHandlers } from './unsentHandlers';
import { registerUpdateHandlers } from './updateHandlers';

const FAMILIES: ((services: IpcServices) => string[])[] = [
  registerSystemHandlers,
  registerMessageHandlers,
  registerMemoryResourceHandlers,
  registerDesktopHandlers,
  registerDiagnosticsHandlers,
  registerSessionListHandlers,
  registerFileExplorerHandlers,
  registerFileSearchHandlers,
  registerLifecycleHandlers,
  registerAcpHandlers,
  registerAuthHandlers,
  registerOnboardingHandlers,
  registerImportHandlers,
  registerTrustHandlers,
  registerTabStateHandlers,
  registerUnsentHandlers,
  registerProjectHandlers,
  registerCommandDiscoveryHandlers,
  registerSessionHandlers,
  registerSessionSearchHandlers,
  registerFilePickerHandlers,
  registerCapabilityHandlers,
  registerSettingsHandlers,
  registerAnalyticsHandlers,
  registerOrganizationHandlers,
  registerUiStateHandlers,
  registerUpdateHandlers,
  registerMcpHandlers,
  registerConnectorHandlers,
  registerOrgConnectorHandlers,
  registerRemoteWorkspaceHandlers,
  registerSkillHandlers,
  registerGitHandlers,
  registerArtifactHandlers,
  registerTerminalHandlers,
  registerScheduledTaskHandlers,
  registerCliTerminalHandlers,
  registerBrowserHandlers,
];

/** Returns the names of all channels. Throws if two families register the same name, so that startup fails. */
export function registerIpcHandlers(services: IpcServices, families = FAMILIES): string[] {
  subscribeToSessionMetaChanges(services);
  const channels = families.flatMap((register) => register(services));
  const seen = new Set<string>();
  for (const channel of channels) {
    if (seen.has(channel)) {
      throw new Error(
        `Duplicate IPC channel registered: "${channel}". Each channel name must be unique across all handler groups.`,
      );
    }
    seen.add(channel);
  }
  return channels;
}
