// Which of two versions is the newer one.
import semver from 'semver';

/** Above 0 when the first is newer, 0 when they are the same; nothing when either text is no version. */
export const compareVersions = (one: string, other: string): number | undefined =>
  semver.valid(one) && semver.valid(other) ? semver.compare(one, other) : undefined;
