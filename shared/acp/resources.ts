// What an organization's policy means for one of the harness's optional resources, such as auto-memory.
import type { ResourceInfo } from './results';

/** The user has no say. */
export const isOrgControlled = (resource: ResourceInfo | undefined): boolean =>
  resource?.locked === true || resource?.orgPolicy === 'FORCE_ON' || resource?.orgPolicy === 'FORCE_OFF';

export const isOrgForcedOn = (resource: ResourceInfo | undefined): boolean =>
  resource?.orgPolicy === 'FORCE_ON' || (resource?.locked === true && resource.enabled);

/** Off only because it comes that way: neither the organization nor the user has decided. */
export const isDefaultOffResource = (resource: ResourceInfo | undefined): boolean =>
  resource?.enabled === false && resource.defaultEnabled === false && !resource.orgPolicy && !resource.overridden;
