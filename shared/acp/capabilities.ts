// Reading vendor records, and the harness's abilities that only the agent protocol client asks for (those
// that the interface shows too are in shared/utils/agentCapabilities).
import { advertisesCapability } from '@/shared/utils/agentCapabilities';
import { AGENT_CAPABILITY, VENDOR_KEY } from './vendor';

type Capabilities = Parameters<typeof advertisesCapability>[0];

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The vendor record inside a `_meta` value; empty when there is none. */
export function vendorMeta(meta: unknown): Record<string, unknown> {
  const vendor = isRecord(meta) ? meta[VENDOR_KEY] : undefined;
  return isRecord(vendor) ? vendor : {};
}

export const isSetSessionTitleSupported = (c: Capabilities) =>
  advertisesCapability(c, AGENT_CAPABILITY.setSessionTitle);
export const isMemoryStatusSupported = (c: Capabilities) => advertisesCapability(c, AGENT_CAPABILITY.memoryStatus);
export const isSetMemoryEnabledSupported = (c: Capabilities) =>
  advertisesCapability(c, AGENT_CAPABILITY.setMemoryEnabled);
export const isListResourcesSupported = (c: Capabilities) => advertisesCapability(c, AGENT_CAPABILITY.listResources);
