// Decides on which channels of the update feed a release is offered. Installed copies silently ignore a release that
// isn't newer than their own, is for another processor or is signed with another key, so the script refuses to build
// such a release.
import semver from 'semver';
import { readMetadata } from '@/shell/chromium/updates/feed';
import { type Release, verifyRelease } from '@/shell/chromium/updates/release';

type Channel = 'latest' | 'canary';

interface Planned extends Pick<Release, 'version' | 'arch'> {
  feedUrl: string;
  /** The publisher's Ed25519 key, as PEM. */
  updateKey: string;
}

/** Undefined before the channel's first release, and if the feed can't be reached from here or is damaged. */
async function currentRelease(channel: Channel, { feedUrl, updateKey }: Planned): Promise<Release | undefined> {
  let found;
  try {
    found = await readMetadata({ url: feedUrl, channel: channel === 'canary' ? channel : undefined });
    // Some web servers send a page of their own instead of an error if a file is missing.
    JSON.parse(Buffer.from(found[0]).toString('utf8'));
  } catch (error) {
    const { message } = error as Error;
    console.log(`Found no earlier release on the channel "${channel}" to compare this one with: ${message}`);
    return undefined;
  }
  try {
    return verifyRelease(...found, updateKey);
  } catch {
    throw new Error(
      `--key: ${feedUrl} offers a release that was not signed with this key. Installed copies would reject this version. ` +
        'If the last upload was interrupted, complete it first.',
    );
  }
}

/** Throws if installed copies would ignore the release. */
export async function releaseChannels(channel: Channel, planned: Planned): Promise<Channel[]> {
  const { version, arch, feedUrl } = planned;
  // Copies on the canary channel don't read the other one, so they are offered the ordinary releases too.
  const channels: Channel[] = channel === 'latest' ? ['latest', 'canary'] : ['canary'];
  const offered: Channel[] = [];
  for (const name of channels) {
    const current = await currentRelease(name, planned);
    if (current && current.arch !== arch)
      throw new Error(`--feed: ${feedUrl} is the feed for ${current.arch}. Use another address for ${arch}.`);
    if (current && name === channel && semver.lte(version, current.version))
      throw new Error(
        `--version: ${version} is not newer than ${current.version}, which the feed already offers. ` +
          'Increase "version" in package.json.',
      );
    // The canary channel may already offer a newer version. If it offers the same one, its metadata must change too,
    // because the new archive replaces the old one.
    if (!current || semver.gte(version, current.version)) offered.push(name);
  }
  return offered;
}
