// Compares version numbers.
import semver from 'semver';

/**
 * Returns a positive number if the first version is newer, and 0 if both are equal. Undefined if either is not a
 * version.
 */
export const compareVersions = (one: string, other: string): number | undefined =>
  semver.valid(one) && semver.valid(other) ? semver.compare(one, other) : undefined;
