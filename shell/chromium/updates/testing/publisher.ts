// A publisher with its own key, which writes small but real releases into a folder. The feed's test double serves them.
import { execFileSync } from 'node:child_process';
import { createHash, generateKeyPairSync } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { ARCHIVE_FOLDER, ENTRY_FILE, metadataFileName, type Release, signatureFileName, signRelease } from '../release';

export function createPublisher(feedDir: string) {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  const metadataFile = join(feedDir, metadataFileName());
  const write = (metadata: string, channel: 'latest' | 'canary' = 'latest') => {
    const file = join(feedDir, metadataFileName(channel));
    writeFileSync(file, metadata);
    writeFileSync(signatureFileName(file), signRelease(Buffer.from(metadata), privateKey));
  };
  return {
    publicKey,
    metadataFile,
    write,
    /**
     * `claims` replaces correct values in the metadata with others; `files` is the complete content of the version's
     * folder.
     */
    publish(
      version: string,
      claims: Partial<Release> = {},
      files: Record<string, string | Uint8Array> = { [ENTRY_FILE]: version },
    ) {
      const folder = join(feedDir, 'content', ARCHIVE_FOLDER);
      for (const [name, content] of Object.entries(files)) {
        const path = join(folder, 'versions', version, name);
        mkdirSync(dirname(path), { recursive: true });
        writeFileSync(path, content);
      }
      const file = `${version}.tar.gz`;
      execFileSync('tar', ['-czf', join(feedDir, file), '-C', dirname(folder), ARCHIVE_FOLDER]);
      rmSync(folder, { recursive: true });
      const archive = readFileSync(join(feedDir, file));
      const sha512 = createHash('sha512').update(archive).digest('hex');
      write(JSON.stringify({ version, arch: process.arch, file, size: archive.length, sha512, ...claims }));
      return join(feedDir, file);
    },
  };
}
