// The signed-in user and their organization; undefined if they can't be read.
import type { Handlers } from './registerHandler';
import type { IpcServices } from './services';

export function analyticsHandlers({ account }: IpcServices): Handlers {
  return {
    getUserProfile: () => account.getProfile(),
  };
}

export function organizationHandlers({ account }: IpcServices): Handlers {
  return {
    getCurrentOrganization: () => account.getCurrentOrganization(),
  };
}
