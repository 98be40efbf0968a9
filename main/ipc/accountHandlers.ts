// Who is signed in, and for which organization; nothing when that cannot be read.
import { registerPlainHandler } from './registerHandler';
import type { IpcServices } from './services';

export function registerAnalyticsHandlers({ channels, account }: IpcServices): string[] {
  return [registerPlainHandler(channels, 'getUserProfile', () => account.getProfile())];
}

export function registerOrganizationHandlers({ channels, account }: IpcServices): string[] {
  return [registerPlainHandler(channels, 'getCurrentOrganization', () => account.getCurrentOrganization())];
}
