// The signed-in user and their organization; undefined if they can't be read.
import { registerPlainHandler } from './registerHandler';
import type { IpcServices } from './services';

export function registerAnalyticsHandlers({ channels, account }: IpcServices): string[] {
  return [registerPlainHandler(channels, 'getUserProfile', () => account.getProfile())];
}

export function registerOrganizationHandlers({ channels, account }: IpcServices): string[] {
  return [registerPlainHandler(channels, 'getCurrentOrganization', () => account.getCurrentOrganization())];
}
