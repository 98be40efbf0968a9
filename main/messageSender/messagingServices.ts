// Connects the message sender to the services around it.
import type { AgentCapabilities } from '@agentclientprotocol/sdk';
import type { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import type { TurnStatus } from '@/main/orchestration/sessionStatusPolicy';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { ProviderCapabilities } from '@/main/sessionProvider/handler/sessionState';
import type { SessionCallbacks } from '@/main/sessionProvider/types';
import type { MessageSenderDeps } from './collaborators';
import { makeFileFinder } from './messageAttachments';
import { MessageSender } from './messageSender';

export interface MessagingServicesDeps extends Omit<MessageSenderDeps, 'readBlob' | 'findFile'> {
  sessionStatusPolicy: TurnStatus & { setStreamingCheck(check: (sessionId: string) => boolean): void };
  attachmentBlobStore: AttachmentBlobStore;
  host: { fs: { exists(path: string): Promise<boolean> } };
  /** Receives the notifications of every agent connection. */
  acpCallbacks: SessionCallbacks;
}

/** Also initialises `acpHandler`, which can't start an agent before that. */
export function createMessagingServices(services: MessagingServicesDeps): MessageSender {
  const { attachmentBlobStore, host, acpCallbacks, ...deps } = services;
  const messageSender = new MessageSender({
    ...deps,
    readBlob: (blobId) => attachmentBlobStore.readBase64(blobId),
    findFile: makeFileFinder(attachmentBlobStore, host.fs),
  });
  deps.sessionStatusPolicy.setStreamingCheck((sessionId) => messageSender.hasActiveTurnActivity(sessionId));
  deps.acpHandler.initialize(acpCallbacks);
  return messageSender;
}

export interface AgentCatalog extends ProviderCapabilities {
  agentCapabilities: AgentCapabilities | null;
}

export interface CapabilityReader {
  /** Never fails: if the catalog could not be read, `error` contains the reason. */
  read(cwd: string): Promise<AgentCatalog>;
}

export function createCapabilityReader(
  acpHandler: Pick<AcpHandler, 'getProviderCapabilities' | 'getAgentCapabilities'>,
): CapabilityReader {
  return {
    async read(cwd) {
      const catalog = await acpHandler.getProviderCapabilities(cwd);
      // Read these after the catalog: they are unknown until the agent has started, and reading the catalog starts it.
      return { ...catalog, agentCapabilities: acpHandler.getAgentCapabilities() };
    },
  };
}
