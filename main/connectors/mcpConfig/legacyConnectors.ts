// Reads the servers that can be imported from the legacy connectors file. The file is never changed, and the previews
// contain no secrets.
import { LEGACY_MCP_URL_TYPES } from '@/shared/constants/build';
import type { HarnessMcpRedactedEntry, LegacyMcpConnectorPreview } from '@/shared/mcp/config';
import { isFilledText, isRecord } from '@/shared/utils/unknownValues';
import { readBytes } from './configFile';
import { redactSecretMap } from './redaction';

const LEGACY_STDIO_TYPE = 'mcp-stdio';
const LEGACY_MCP_CONNECTOR_TYPES: readonly string[] = [LEGACY_STDIO_TYPE, ...LEGACY_MCP_URL_TYPES];

type LegacyRecord = Record<string, unknown>;
type Conversion = Omit<LegacyMcpConnectorPreview, 'id' | 'originalType'>;

/** Rejects only if the file exists but can't be read. */
export async function detectLegacyMcpConnectors(file: string): Promise<LegacyMcpConnectorPreview[]> {
  const raw = await readBytes(file);
  if (!raw) return [];
  let root: unknown;
  try {
    root = JSON.parse(raw.toString('utf8'));
  } catch {
    return [];
  }
  return Object.entries(isRecord(root) ? root : {}).flatMap(([id, record]) => {
    if (!isRecord(record)) return [];
    const originalType = LEGACY_MCP_CONNECTOR_TYPES.find((type) => type === record.type);
    if (!originalType) return [];
    const conversion = originalType === LEGACY_STDIO_TYPE ? convertStdio(record) : convertUrl(record);
    return conversion ? [{ id, originalType, ...conversion }] : [];
  });
}

function convertStdio({ type: _type, command, args, env, ...others }: LegacyRecord): Conversion | undefined {
  if (!isFilledText(command)) return undefined;
  const items: unknown[] = Array.isArray(args) ? args : [];
  const texts = items.filter((item) => typeof item === 'string');
  const notes = items.filter((item) => typeof item !== 'string').map((item) => `args[${typeof item}]`);
  const names = secretNames(env);
  return {
    kind: 'stdio',
    server: { command, ...(texts.length > 0 && { args: texts }) },
    ...(names && { env: names }),
    unknownFields: [...Object.keys(others), ...notes],
  };
}

function convertUrl({ type: _type, url, headers, ...others }: LegacyRecord): Conversion | undefined {
  if (!isFilledText(url)) return undefined;
  const names = secretNames(headers);
  return { kind: 'url', server: { url }, ...(names && { headers: names }), unknownFields: Object.keys(others) };
}

const secretNames = (map: unknown): HarnessMcpRedactedEntry[] | undefined =>
  isRecord(map) && Object.values(map).every((value) => typeof value === 'string') ? redactSecretMap(map) : undefined;
