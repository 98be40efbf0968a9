// The agent's sign-in methods by region. Their ids consist of the plain method's id, a dash and the region.
import type { AuthMethodInfo } from '@/shared/acp/results';

const REGION_FLAGS = new Map([
  ['us', '🇺🇸'],
  ['eu', '🇪🇺'],
]);
const REGION_NAMES = new Map([
  ['us', 'United States'],
  ['eu', 'Europe'],
  ['self-hosted', 'Self-hosted'],
]);

const unknownRegionName = (region: string): string =>
  region
    .split('-')
    .map((piece) => piece.charAt(0).toUpperCase() + piece.slice(1))
    .join(' ');

export interface RegionMethod {
  id: string;
  /** Undefined if the id ends with the dash. */
  region?: string;
  /** Includes the region's flag, if there is one. */
  label: string;
  hasFlag: boolean;
}

/** Returns the regions that the user can choose from. If there is only one, the agent decides. */
export function offeredRegions(authMethods: readonly AuthMethodInfo[], plainMethodId: string): RegionMethod[] {
  const prefix = `${plainMethodId}-`;
  const pinned = authMethods.filter(({ id }) => id.startsWith(prefix));
  if (pinned.length < 2) return [];
  return pinned.map(({ id, name }) => {
    const region = id.slice(prefix.length);
    const regionName = region ? (REGION_NAMES.get(region) ?? unknownRegionName(region)) : name;
    const flag = REGION_FLAGS.get(region);
    const label = flag ? `${flag} ${regionName}` : regionName;
    return { id, region: region || undefined, label, hasFlag: flag !== undefined };
  });
}
