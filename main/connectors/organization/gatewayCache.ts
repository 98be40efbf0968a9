// The agent caches what each MCP server offers. To see other connectors behind the gateway, it must first forget the
// cached data of the gateway.
import { readFile } from 'node:fs/promises';
import { z } from 'zod';
import { atomicWriteFile } from '@/main/core/atomicWrite';
import { isEnoent, loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { ORG_GATEWAY_MCP_SERVER_ID } from '@/shared/mcp/servers';
import { parseExact, stringifyExact } from '../exactJson';

const log = createLogger('orgConnectors');

const KNOWN_CACHE_VERSION = 1;
const cacheSchema = z.object({ version: z.literal(KNOWN_CACHE_VERSION), servers: z.record(z.string(), z.unknown()) });

/** A file in an unknown format belongs to another version of the agent, and is not changed. */
export async function evictGatewayMetadataCache(cacheFile: string): Promise<'evicted' | 'absent' | 'skipped'> {
  let content: unknown;
  try {
    content = parseExact(await readFile(cacheFile, 'utf8'));
  } catch (error) {
    if (isEnoent(error)) return 'absent';
    log.warn(`gateway metadata cache skipped: unreadable (${loggedMessage(error)})`);
    return 'skipped';
  }
  const cache = cacheSchema.safeParse(content).data;
  if (!cache) {
    log.warn('gateway metadata cache skipped: unrecognized format');
    return 'skipped';
  }
  const { [ORG_GATEWAY_MCP_SERVER_ID]: gateway, ...servers } = cache.servers;
  if (gateway === undefined) return 'absent';
  await atomicWriteFile(cacheFile, stringifyExact({ version: KNOWN_CACHE_VERSION, servers }), `.${process.pid}.tmp`);
  log.info(`gateway metadata cache entry "${ORG_GATEWAY_MCP_SERVER_ID}" evicted`);
  return 'evicted';
}
