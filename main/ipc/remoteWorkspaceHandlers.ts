// Lists the remote workspaces that the user can choose.
import type { OperationName } from '@/bridge/operations';
import { registerPlainHandler } from './registerHandler';
import type { IpcServices } from './services';

export const registerRemoteWorkspaceHandlers = ({ channels, remoteWorkspaces }: IpcServices): OperationName[] => [
  registerPlainHandler(channels, 'listRemoteWorkspaces', () => remoteWorkspaces.listRemoteWorkspaces()),
];
