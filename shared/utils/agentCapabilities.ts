// Optional abilities that the harness announces in the vendor record of its agent capabilities.

interface AgentCapabilities {
  _meta?: { [key: string]: unknown } | null;
}

function vendorRecord(capabilities: AgentCapabilities | null | undefined): Record<string, unknown> {
  const vendor = capabilities?._meta?.['vexel'];
  return typeof vendor === 'object' && vendor !== null && !Array.isArray(vendor) ? (vendor as Record<string, unknown>) : {};
}

/** Only the boolean true announces an ability. */
export const advertisesCapability = (capabilities: AgentCapabilities | null | undefined, flag: string): boolean =>
  vendorRecord(capabilities)[flag] === true;

type Probe = (capabilities: AgentCapabilities | null | undefined) => boolean;

export const isSteeringSupported: Probe = (capabilities) => advertisesCapability(capabilities, 'steering');
export const isCompactSupported: Probe = (capabilities) => advertisesCapability(capabilities, 'compact');
export const isCompactAbortSupported: Probe = (capabilities) => advertisesCapability(capabilities, 'compact_abort');
/** A version number, not a switch: this application speaks version 1. */
export const isModelThinkingSupported: Probe = (capabilities) => vendorRecord(capabilities)['modelThinking'] === 1;
