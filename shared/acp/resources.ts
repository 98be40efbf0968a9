// How an organization's policy affects one of the agent's optional resources, such as auto-memory.
import type { ResourceInfo } from './results';

/** Whether only the organization can change the setting. */
export const isOrgControlled = (resource: ResourceInfo | undefined): boolean =>
  resource?.locked === true || resource?.orgPolicy === 'FORCE_ON' || resource?.orgPolicy === 'FORCE_OFF';

export const isOrgForcedOn = (resource: ResourceInfo | undefined): boolean =>
  resource?.orgPolicy === 'FORCE_ON' || (resource?.locked === true && resource.enabled);

/** Whether the resource is off by default, and neither the organization nor the user has changed that. */
export const isDefaultOffResource = (resource: ResourceInfo | undefined): boolean =>
  resource?.enabled === false && resource.defaultEnabled === false && !resource.orgPolicy && !resource.overridden;
