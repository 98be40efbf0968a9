// Reads vendor records in `_meta`, and the optional capabilities that the agent announces there.
import { isRecord } from '@/shared/utils/unknownValues';
import { AGENT_CAPABILITY, type AgentCapabilityFlag, MODEL_THINKING_VERSION, VENDOR_KEY } from './vendor';

/** The vendor record in a `_meta` value, or an empty record. */
export function vendorMeta(meta: unknown): Record<string, unknown> {
  const vendor = isRecord(meta) ? meta[VENDOR_KEY] : undefined;
  return isRecord(vendor) ? vendor : {};
}

type Probe = (capabilities: { _meta?: unknown } | null | undefined) => boolean;

/** A capability counts only if its value is exactly `true`. */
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
/** The value is a version number instead of a boolean. */
export const isModelThinkingSupported: Probe = (capabilities) =>
  vendorMeta(capabilities?._meta)[AGENT_CAPABILITY.modelThinking] === MODEL_THINKING_VERSION;
