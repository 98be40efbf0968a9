// The signed-in user and their organization; undefined if they can't be read.
import type { Handlers } from './registerHandler';
import type { IpcServices } from './services';

export function accountHandlers({ account }: IpcServices): Handlers {
  return {
    getUserProfile: () => account.getProfile(),
    getCurrentOrganization: () => account.getCurrentOrganization(),
  };
}
