import { expect, it } from 'vitest';
import { cloneDefaultConfig, type DesktopConfigPatch } from '@/shared/types/config';
import type { NotificationEvents, Notifications } from '@/shell/contract';
import { NotificationWelcome } from './notificationWelcome';

it('welcomes the user once, and retries only if the desktop failed to show it', async () => {
  const config = cloneDefaultConfig();
  const shown: Map<keyof NotificationEvents, (details: never) => void>[] = [];
  const show = () => {
    const listeners: (typeof shown)[number] = new Map();
    shown.push(listeners);
    return { once: (name: keyof NotificationEvents, listener: never) => listeners.set(name, listener) };
  };
  const updateConfig = async (patch: DesktopConfigPatch) => void Object.assign(config, patch);
  const notifications = { isSupported: () => true, show } as unknown as Notifications;
  const welcome = new NotificationWelcome(notifications, { getConfig: () => config, updateConfig }, '');

  config.notifications.enabled = false;
  welcome.fire();
  expect(shown).toHaveLength(0);
  config.notifications.enabled = true;
  welcome.fire();
  welcome.fire();
  expect(shown).toHaveLength(1);
  shown[0]!.get('failed')!({ reason: 'no' } as never);
  expect(config.welcomeProbeShown).toBe(false);
  welcome.fire();
  shown[1]!.get('shown')!(undefined as never);
  await Promise.resolve();
  welcome.fire();
  expect(shown).toHaveLength(2);
  expect(config.welcomeProbeShown).toBe(true);
});
