// Registers all handler families, once, before the page is loaded.
import { subscribeToSessionMetaChanges } from '@/main/orchestration/sessionLists';
import { accountHandlers } from './accountHandlers';
import { agentHandlers } from './agentHandlers';
import { artifactHandlers } from './artifactHandlers';
import { attachmentHandlers } from './attachmentHandlers';
import { authHandlers } from './authHandlers';
import { browserHandlers } from './browserHandlers';
import { capabilityHandlers } from './capabilityHandlers';
import { cliTerminalHandlers } from './cliTerminalHandlers';
import { connectorHandlers } from './connectorHandlers';
import { desktopHandlers } from './desktopHandlers';
import { diagnosticsHandlers } from './diagnosticsHandlers';
import { fileExplorerHandlers } from './fileExplorerHandlers';
import { gitHandlers } from './gitHandlers';
import { importHandlers } from './importHandlers';
import { mcpHandlers } from './mcpHandlers';
import { messageHandlers } from './messageHandlers';
import { orgConnectorHandlers } from './orgConnectorHandlers';
import { projectHandlers } from './projectHandlers';
import { remoteWorkspaceHandlers } from './remoteWorkspaceHandlers';
import { scheduledTaskHandlers } from './scheduledTaskHandlers';
import { type Handlers, registerHandlers } from './registerHandler';
import type { IpcServices } from './services';
import { sessionHandlers } from './sessionHandlers';
import { sessionSearchHandlers } from './sessionSearchHandlers';
import { settingsHandlers } from './settingsHandlers';
import { skillHandlers } from './skillHandlers';
import { systemHandlers } from './systemHandlers';
import { tabHandlers } from './tabHandlers';
import { terminalHandlers } from './terminalHandlers';
import { unsentHandlers } from './unsentHandlers';
import { updateHandlers } from './updateHandlers';

const FAMILIES: ((services: IpcServices) => Handlers)[] = [
  systemHandlers,
  messageHandlers,
  desktopHandlers,
  diagnosticsHandlers,
  fileExplorerHandlers,
  attachmentHandlers,
  tabHandlers,
  agentHandlers,
  authHandlers,
  importHandlers,
  unsentHandlers,
  projectHandlers,
  sessionHandlers,
  sessionSearchHandlers,
  capabilityHandlers,
  settingsHandlers,
  accountHandlers,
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
