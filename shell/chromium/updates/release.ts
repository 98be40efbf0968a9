// What the publisher says of a release: the metadata file at the feed, and the signature beside it. Only what the
// publisher's key has signed is believed. The packaging tools write with the same functions.
import { sign, verify } from 'node:crypto';
import semver from 'semver';
import { z } from 'zod';

/** The archive's one top folder; in it lies `versions/<version>/`. */
export const ARCHIVE_FOLDER = 'vexel-tavrin';
/** What the launcher runs, within the version's folder. */
export const ENTRY_FILE = 'dist/main/main.js';

const releaseSchema = z.object({
  // It becomes the name of a folder; a version has no character that could lead elsewhere.
  version: z.string().refine((version) => semver.valid(version) === version, 'is no version'),
  /** As `process.arch` has it. */
  arch: z.string(),
  /** The archive, which lies beside the metadata. */
  file: z.string().regex(/^\w[\w.+-]*$/, 'is no bare file name'),
  size: z.int().positive(),
  /** Of the archive, in hexadecimal digits. */
  sha512: z.string().regex(/^[\da-f]{128}$/, 'is no SHA-512'),
});

export type Release = z.infer<typeof releaseSchema>;

export const metadataFileName = (channel: 'latest' | 'canary' = 'latest'): string => `${channel}-linux.yml`;

export const signatureFileName = (metadataFile: string): string => `${metadataFile}.sig`;

/** The content of the signature file. The key is an Ed25519 key as PEM. */
export const signRelease = (metadata: Uint8Array, privateKey: string): string =>
  sign(null, metadata, privateKey).toString('base64');

/** The release that the metadata tells of. Throws, before anything in it is read, when the key did not sign it. */
export function verifyRelease(metadata: Uint8Array, signature: string, publicKey: string): Release {
  if (!verify(null, metadata, publicKey, Buffer.from(signature, 'base64'))) {
    throw new Error("The update's signature is not the publisher's.");
  }
  const release = releaseSchema.safeParse(JSON.parse(Buffer.from(metadata).toString('utf8')));
  if (!release.success) throw new Error(`The update's metadata cannot be used: ${z.prettifyError(release.error)}`);
  return release.data;
}

/** Whether this computer can and should run it instead of the version that it has. */
export const isOffered = (release: Release, version: string, arch: string = process.arch): boolean =>
  release.arch === arch && semver.gt(release.version, version);
