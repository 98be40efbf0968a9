// What the agent can do, and which models, permission modes and optional resources it offers.
import type { Emit } from '@/bridge/events';
import type { OperationName } from '@/bridge/operations';
import type { CapabilityReader } from '@/main/messageSender/messagingServices';
import type { Channels } from '@/shell/contract';
import { registerPlainHandler } from './registerHandler';
import type { IpcServices } from './services';

export interface CapabilityServices {
  channels: Channels;
  emit: Emit;
  capabilityReader: CapabilityReader;
  getDefaultCwd(): string;
}

export function registerCapabilityHandlers(services: CapabilityServices): OperationName[] {
  const { channels, emit, capabilityReader, getDefaultCwd } = services;
  return [
    // The result is sent as an event, because it must reach every part of the page that shows models.
    registerPlainHandler(channels, 'getCapabilities', async () => {
      const { models, permissionModes } = await capabilityReader.read(getDefaultCwd());
      emit({ type: 'globalCapabilities', models, permissionModes });
    }),
    registerPlainHandler(channels, 'getAgentCapabilities', async () => {
      const { agentCapabilities } = await capabilityReader.read(getDefaultCwd());
      return agentCapabilities ? { ...agentCapabilities } : undefined;
    }),
  ];
}

export function registerMemoryResourceHandlers({ channels, acpHandler }: IpcServices): OperationName[] {
  return [
    registerPlainHandler(channels, 'listResources', async () => {
      // Only a running agent can report what it doesn't support, and after a sign-in none is running yet.
      await acpHandler.ensureInitialized();
      return acpHandler.listResources();
    }),
  ];
}
