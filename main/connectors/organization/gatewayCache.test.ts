import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { evictGatewayMetadataCache } from './gatewayCache';

const dir = useTempDir();
const gateway = { 'vexel-mcp-gateway': { tools: [] } };

it.each<[stored: unknown, outcome: string, left?: unknown]>([
  [
    { version: 1, servers: { ...gateway, other: { tools: [1] } } },
    'evicted',
    { version: 1, servers: { other: { tools: [1] } } },
  ],
  [
    '{"version":1,"servers":{"vexel-mcp-gateway":{},"other":{"maximum":9223372036854775807}}}',
    'evicted',
    '{"version":1,"servers":{"other":{"maximum":9223372036854775807}}}',
  ],
  [{ version: 1, servers: {}, more: 1 }, 'absent'],
  [{ version: 2, servers: gateway }, 'skipped'],
  [{ version: 1, servers: [gateway] }, 'skipped'],
  ['{', 'skipped'],
  [undefined, 'absent'],
])('%j: %s', async (stored, outcome, left = stored) => {
  const file = path.join(dir(), 'mcp-cache.json');
  const text = (content: unknown) => (typeof content === 'string' ? content : JSON.stringify(content));
  if (stored) writeFileSync(file, text(stored));
  expect(await evictGatewayMetadataCache(file)).toBe(outcome);
  expect(existsSync(file) ? readFileSync(file, 'utf8') : undefined).toBe(left && text(left));
});
