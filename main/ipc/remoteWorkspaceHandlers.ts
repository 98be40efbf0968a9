// Lists the remote workspaces that the user can choose.
import type { Handlers } from './registerHandler';
import type { IpcServices } from './services';

export const remoteWorkspaceHandlers = ({ remoteWorkspaces }: IpcServices): Handlers => ({
  listRemoteWorkspaces: () => remoteWorkspaces.listRemoteWorkspaces(),
});
