// Lists and reads the files that design sessions have created.
import fs from 'node:fs/promises';
import path from 'node:path';
import { requireResponsive } from '@/main/core/responsiveFolder';
import { addAllocBytes } from '@/main/core/diagnostics/memory/counters';
import { readStart, withFileInside } from '@/main/core/openFile';
import { SUPPORTED_IMAGE_TYPES } from '@/shared/utils/attachments';
import { type ArtifactSummary, getArtifactKind } from '@/shared/types/artifacts';
import { listFiles } from './artifactTree';

export const READ_BYTE_LIMIT = 5 * 1024 * 1024;

const EXTENSION_TO_MIME_TYPE: Readonly<Record<string, string>> = {
  ...SUPPORTED_IMAGE_TYPES,
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
};

export class ArtifactService {
  /** Contains the folders of all sessions. Nothing outside it is read. */
  constructor(private readonly artifactsDir: string) {}

  /** Returns the newest first. */
  async listArtifacts(root: string): Promise<ArtifactSummary[]> {
    const found = await Promise.all((root ? listFiles(root) : []).map((file) => summarize(root, file)));
    return found.filter((artifact) => artifact !== undefined).toSorted((a, b) => b.mtimeMs - a.mtimeMs);
  }

  async readArtifact(filePath: string): Promise<string> {
    return (await this.read(filePath)).toString('utf8');
  }

  async readArtifactBinary(filePath: string): Promise<{ data: string; mimeType: string }> {
    const mimeType = EXTENSION_TO_MIME_TYPE[path.extname(filePath).toLowerCase()] ?? 'application/octet-stream';
    const bytes = await this.read(filePath);
    addAllocBytes('artifact_base64', bytes.length);
    return { data: bytes.toString('base64'), mimeType };
  }

  /** Reads nothing outside `artifactsDir`, even if a link leads there: scripts in the page can see what it shows. */
  private async read(filePath: string): Promise<Buffer> {
    await requireResponsive(filePath);
    const bytes = await withFileInside(this.artifactsDir, filePath, async (handle) =>
      (await handle.stat()).isFile() ? readStart(handle, READ_BYTE_LIMIT + 1) : null,
    );
    if (!bytes) throw new Error(`Artifact path is not a file: ${filePath}`);
    if (bytes.length > READ_BYTE_LIMIT) throw new Error(`Artifact exceeds ${READ_BYTE_LIMIT} bytes: ${filePath}`);
    return bytes;
  }
}

/** Returns undefined if the file is not an artifact or no longer exists. */
async function summarize(root: string, file: string): Promise<ArtifactSummary | undefined> {
  const kind = getArtifactKind(path.basename(file));
  const stats = kind && (await fs.stat(file).catch(() => undefined));
  if (!kind || !stats) return undefined;
  return { path: file, name: path.relative(root, file).replaceAll(path.sep, '/'), kind, mtimeMs: stats.mtimeMs };
}
