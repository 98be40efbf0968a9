// Registers all handler families, once, before the page is loaded.
import { subscribeToSessionMetaChanges } from '@/main/orchestration/sessionLists';
import { analyticsHandlers, organizationHandlers } from './accountHandlers';
import { acpHandlers, trustHandlers } from './agentHandlers';
import { artifactHandlers } from './artifactHandlers';
import { fileSearchHandlers } from './attachmentHandlers';
import { authHandlers, onboardingHandlers } from './authHandlers';
import { browserHandlers } from './browserHandlers';
import { capabilityHandlers, memoryResourceHandlers } from './capabilityHandlers';
import { cliTerminalHandlers } from './cliTerminalHandlers';
import { connectorHandlers } from './connectorHandlers';
import { desktopHandlers, filePickerHandlers } from './desktopHandlers';
import { diagnosticsHandlers } from './diagnosticsHandlers';
import { fileExplorerHandlers } from './fileExplorerHandlers';
import { gitHandlers } from './gitHandlers';
import { importHandlers } from './importHandlers';
import { mcpHandlers } from './mcpHandlers';
import { messageHandlers } from './messageHandlers';
import { orgConnectorHandlers } from './orgConnectorHandlers';
import { commandDiscoveryHandlers, projectHandlers } from './projectHandlers';
import { remoteWorkspaceHandlers } from './remoteWorkspaceHandlers';
import { scheduledTaskHandlers } from './scheduledTaskHandlers';
import { type Handlers, registerHandlers } from './registerHandler';
import type { IpcServices } from './services';
import { sessionHandlers, sessionListHandlers } from './sessionHandlers';
import { sessionSearchHandlers } from './sessionSearchHandlers';
import { settingsHandlers, uiStateHandlers } from './settingsHandlers';
import { skillHandlers } from './skillHandlers';
import { systemHandlers } from './systemHandlers';
import { lifecycleHandlers, tabStateHandlers } from './tabHandlers';
import { terminalHandlers } from './terminalHandlers';
import { unsentHandlers } from './unsentHandlers';
import { updateHandlers } from './updateHandlers';

const FAMILIES: ((services: IpcServices) => Handlers)[] = [
  systemHandlers,
  messageHandlers,
  memoryResourceHandlers,
  desktopHandlers,
  diagnosticsHandlers,
  sessionListHandlers,
  fileExplorerHandlers,
  fileSearchHandlers,
  lifecycleHandlers,
  acpHandlers,
  authHandlers,
  onboardingHandlers,
  importHandlers,
  trustHandlers,
  tabStateHandlers,
  unsentHandlers,
  projectHandlers,
  commandDiscoveryHandlers,
  sessionHandlers,
  sessionSearchHandlers,
  filePickerHandlers,
  capabilityHandlers,
  settingsHandlers,
  analyticsHandlers,
  organizationHandlers,
  uiStateHandlers,
  updateHandlers,
  mcpHandlers,
  connectorHandlers,
  orgConnectorHandlers,
  remoteWorkspaceHandlers,
  skillHandlers,
  gitHandlers,
  artifactHandlers,
  terminalHandlers,
  scheduledTaskHandlers,
  cliTerminalHandlers,
  browserHandlers,
];

/** Throws if two families handle the same operation, so that startup fails. */
export function allHandlers(services: IpcServices, families = FAMILIES): Handlers {
  const all: Handlers = {};
  for (const family of families) {
    const handlers = family(services);
    const twice = Object.keys(handlers).find((name) => name in all);
    if (twice) {
      throw new Error(
        `Duplicate IPC channel registered: "${twice}". Each channel name must be unique across all handler groups.`,
      );
    }
    Object.assign(all, handlers);
  }
  return all;
}

export function registerIpcHandlers(services: IpcServices): void {
  subscribeToSessionMetaChanges(services);
  registerHandlers(services.channels, allHandlers(services));
}
