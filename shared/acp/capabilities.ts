// Reading vendor records, and the optional abilities that the harness announces in the one of its capabilities.
import { isRecord } from '@/shared/utils/unknownValues';
import { AGENT_CAPABILITY, type AgentCapabilityFlag, MODEL_THINKING_VERSION, VENDOR_KEY } from './vendor';

/** The vendor record inside a `_meta` value; empty when there is none. */
export function vendorMeta(meta: unknown): Record<string, unknown> {
  const vendor = isRecord(meta) ? meta[VENDOR_KEY] : undefined;
  return isRecord(vendor) ? vendor : {};
}

type Probe = (capabilities: { _meta?: unknown } | null | undefined) => boolean;

/** Only the boolean true announces an ability. */
const announces =
  (flag: AgentCapabilityFlag): Probe =>
  (capabilities) =>
    vendorMeta(capabilities?._meta)[flag] === true;

export const isSteeringSupported = announces(AGENT_CAPABILITY.steering);
export const isCompactSupported = announces(AGENT_CAPABILITY.compact);
export const isCompactAbortSupported = announces(AGENT_CAPABILITY.compactAbort);
export const isSetSessionTitleSupported = announces(AGENT_CAPABILITY.setSessionTitle);
export const isMemoryStatusSupported = announces(AGENT_CAPABILITY.memoryStatus);
export const isSetMemoryEnabledSupported = announces(AGENT_CAPABILITY.setMemoryEnabled);
export const isListResourcesSupported = announces(AGENT_CAPABILITY.listResources);
/** A version number, not a switch. */
export const isModelThinkingSupported: Probe = (capabilities) =>
  vendorMeta(capabilities?._meta)[AGENT_CAPABILITY.modelThinking] === MODEL_THINKING_VERSION;
