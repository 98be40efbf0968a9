// Defines a release in the feed: the metadata file, and its signature in a separate file. Only metadata that was signed
// with the publisher's key is accepted. The packaging scripts use the same functions to write these files.
import { sign, verify } from 'node:crypto';
import semver from 'semver';
import { z } from 'zod';

/** The only top-level folder in the archive; it contains `versions/<version>/`. */
export const ARCHIVE_FOLDER = 'vexel-tavrin';
/** The file that the launcher runs, relative to the version's folder. */
export const ENTRY_FILE = 'dist/main/main.js';

const releaseSchema = z.object({
  // This becomes the name of a folder. A valid version contains no characters that could lead to another place.
  version: z.string().refine((version) => semver.valid(version) === version, 'is not a valid version'),
  /** A value of `process.arch`. */
  arch: z.string(),
  /** The name of the archive, which is in the same folder as the metadata. */
  file: z.string().regex(/^\w[\w.+-]*$/, 'is not a plain file name'),
  size: z.int().positive(),
  /** The hash of the archive, in hexadecimal digits. */
  sha512: z.string().regex(/^[\da-f]{128}$/, 'is not a SHA-512 hash'),
});

export type Release = z.infer<typeof releaseSchema>;

export const metadataFileName = (channel: 'latest' | 'canary' = 'latest'): string => `${channel}-linux.yml`;

export const signatureFileName = (metadataFile: string): string => `${metadataFile}.sig`;

/** Returns the content of the signature file. The key is an Ed25519 key in PEM format. */
export const signRelease = (metadata: Uint8Array, privateKey: string): string =>
  sign(null, metadata, privateKey).toString('base64');

/**
 * Returns the release that the metadata describes. Checks the signature before parsing anything, and throws if it isn't
 * the publisher's.
 */
export function verifyRelease(metadata: Uint8Array, signature: string, publicKey: string): Release {
  if (!verify(null, metadata, publicKey, Buffer.from(signature, 'base64'))) {
    throw new Error('The update was not signed by its publisher.');
  }
  const release = releaseSchema.safeParse(JSON.parse(Buffer.from(metadata).toString('utf8')));
  if (!release.success) throw new Error(`The update's metadata is invalid: ${z.prettifyError(release.error)}`);
  return release.data;
}

/** Whether this computer can run the release, and should replace its current version with it. */
export const isOffered = (release: Release, version: string, arch: string = process.arch): boolean =>
  release.arch === arch && semver.gt(release.version, version);
