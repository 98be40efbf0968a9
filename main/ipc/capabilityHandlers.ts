// What the agent can do, and which models, permission modes and optional resources it offers.
import type { Handlers } from './registerHandler';
import type { IpcServices } from './services';

export function capabilityHandlers(services: IpcServices): Handlers {
  const { acpHandler, emit, capabilityReader, getDefaultCwd, prewarmCommandDiscovery } = services;
  return {
    // The result is sent as an event, because it must reach every part of the page that shows models.
    getCapabilities: async () => {
      // The page also asks after each restart of the agent, which has then forgotten the folder on screen.
      void prewarmCommandDiscovery();
      const { models, permissionModes } = await capabilityReader.read(getDefaultCwd());
      emit({ type: 'globalCapabilities', models, permissionModes });
    },
    getAgentCapabilities: async () => {
      const { agentCapabilities } = await capabilityReader.read(getDefaultCwd());
      return agentCapabilities ? { ...agentCapabilities } : undefined;
    },
    listResources: async () => {
      // Only a running agent can report what it doesn't support, and after a sign-in none is running yet.
      await acpHandler.ensureInitialized();
      return acpHandler.listResources();
    },
  };
}
