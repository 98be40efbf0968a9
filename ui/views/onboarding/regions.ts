// The harness's ways of signing in, by region: a method's id is that of the plain method, a dash and the region.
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
  /** None for an id that ends at the dash. */
  region?: string;
  /** With its flag, if it has one. */
  label: string;
  hasFlag: boolean;
}

/** The regions in which to choose for a plain method. A single one is no choice: the harness then decides. */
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
