// Reads and writes the agent's MCP configuration. Users and other programs also change this file, so nothing is cached:
// a revision identifies the bytes that were read, and the file is only written if it still contains them.
import { createHash, randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';
import { PRIVATE_DIR_MODE, PRIVATE_FILE_MODE } from '@/main/core/privateFiles';
import type { HarnessMcpConfigView } from '@/shared/mcp/config';
import { isSupportedHarnessMcpServer } from '@/shared/mcp/servers';
import { isRecord } from '@/shared/utils/unknownValues';
import { stringifyExact } from '../exactJson';
import { describeJsonFault, describeRepeatedName } from './jsonFault';
import { redactServer } from './redaction';

export type McpDocument = Record<string, unknown>;

export interface ConfigRead {
  view: HarnessMcpConfigView;
  /** The document including its secrets. Missing if the file doesn't exist or is malformed. */
  parsed?: McpDocument;
  /** The text from which `parsed` was read. */
  text?: string;
}

export class AtomicWriteConflictError extends Error {
  override readonly name = 'AtomicWriteConflictError';

  constructor() {
    super('concurrent edit detected between revision validation and rename');
  }
}

export const computeRevision = (bytes: Uint8Array | undefined): string | null =>
  bytes ? createHash('sha256').update(bytes).digest('hex') : null;

/** Returns undefined if the file doesn't exist. */
export async function readBytes(file: string): Promise<Buffer | undefined> {
  try {
    return await fs.readFile(file);
  } catch (error) {
    if (isEnoent(error)) return undefined;
    throw error;
  }
}

/**
 * Returns the key under which the document contains the servers. The older one is only used if the newer one is
 * missing.
 */
export const serverMapKey = (root: McpDocument): string =>
  'mcp-servers' in root && !('mcpServers' in root) ? 'mcp-servers' : 'mcpServers';

/** Returns a map, because users can choose ids such as "constructor" or "__proto__". */
export function serversOf(root: McpDocument): Map<string, unknown> {
  const servers = root[serverMapKey(root)];
  return new Map(isRecord(servers) ? Object.entries(servers) : []);
}

/** Instructions for other applications have the servers in "servers", for example, or directly in the file. */
const containsServer = (value: unknown): boolean =>
  isRecord(value) && (isSupportedHarnessMcpServer(value) || Object.values(value).some(containsServer));

/** Rejects only if the file exists but can't be read. */
export async function readConfig(filePath: string): Promise<ConfigRead> {
  const raw = await readBytes(filePath);
  const revision = computeRevision(raw);
  if (!raw) return { view: { revision, filePath, servers: [] } };
  const malformed = (error: string): ConfigRead => ({ view: { revision, filePath, servers: [], error } });

  // This keeps a byte-order mark, which `TextDecoder` would remove. It has to be reported, because the agent can't read
  // a file that contains one.
  const text = raw.toString('utf8');
  let root: unknown;
  try {
    root = JSON.parse(text);
  } catch {
    return malformed(`malformed JSON: ${describeJsonFault(text)}`);
  }
  if (!isRecord(root)) return malformed('config root is not a JSON object');
  const key = serverMapKey(root);
  if (!(key in root) && containsServer(root)) return malformed('the servers must be inside `mcpServers`');
  if (key in root && !isRecord(root[key])) return malformed(`\`${key}\` is not a JSON object`);
  const error = describeRepeatedName(text);
  return { view: { ...buildView(root, filePath, revision), ...(error && { error }) }, parsed: root, text };
}

export function buildView(root: McpDocument, filePath: string, revision: string | null): HarnessMcpConfigView {
  return {
    revision,
    filePath,
    servers: [...serversOf(root)].map(([id, entry]) => redactServer(entry, id)),
    ...(Array.isArray(root.imports) && { imports: root.imports }),
    ...('settings' in root && { settings: root.settings }),
  };
}

/** Resolves links, even if their target doesn't exist yet. */
async function followLinks(file: string): Promise<string> {
  const link = await fs.readlink(file).catch(() => null);
  return link === null ? file : followLinks(path.resolve(await fs.realpath(path.dirname(file)), link));
}

/**
 * `document` must come from `parseExact`. Unlike the application's own files, this one is always made private, flushed
 * to disk, and checked for changes before the rename.
 */
export async function writeAtomic(file: string, document: McpDocument, expectedRevision: string | null): Promise<void> {
  const target = await followLinks(file);
  await fs.mkdir(path.dirname(target), { recursive: true, mode: PRIVATE_DIR_MODE });
  const temporary = `${target}.${process.pid}.${randomBytes(8).toString('hex')}.tmp`;
  try {
    await writeFlushed(temporary, stringifyExact(document, 2));
    await fs.chmod(temporary, PRIVATE_FILE_MODE);
    if (computeRevision(await readBytes(file)) !== expectedRevision) throw new AtomicWriteConflictError();
    await fs.rename(temporary, target);
  } catch (error) {
    await fs.rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  // The content is already in place, so a failure doesn't matter here.
  await fs.chmod(target, PRIVATE_FILE_MODE).catch(() => {});
}

async function writeFlushed(file: string, text: string): Promise<void> {
  const handle = await fs.open(file, 'wx', PRIVATE_FILE_MODE);
  try {
    await handle.writeFile(text);
    await handle.sync();
  } finally {
    await handle.close();
  }
}
