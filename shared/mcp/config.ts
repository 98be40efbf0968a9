// The agent's MCP configuration as the page sees it: a view without secrets, and the changes that the page can request.
import { z } from 'zod';
import {
  harnessMcpSafeIdSchema,
  harnessMcpServerEnvelopeSchema,
  type HarnessMcpServer,
  type HarnessMcpServerKind,
  type StoredMcpServer,
} from './servers';

/**
 * In a view, this only shows whether a value is stored. In a change, `clear` removes the stored value; otherwise
 * `replacement` sets a new one.
 */
const harnessMcpRedactedSecretSchema = z.object({
  hasStoredValue: z.boolean(),
  replacement: z.string().optional(),
  clear: z.boolean().optional(),
});
export type HarnessMcpRedactedSecret = z.infer<typeof harnessMcpRedactedSecretSchema>;

const harnessMcpRedactedEntrySchema = harnessMcpRedactedSecretSchema.extend({ name: z.string().min(1) });
export type HarnessMcpRedactedEntry = z.infer<typeof harnessMcpRedactedEntrySchema>;

export interface HarnessMcpServerView {
  id: string;
  kind: HarnessMcpServerKind;
  server: StoredMcpServer;
  env?: HarnessMcpRedactedEntry[];
  headers?: HarnessMcpRedactedEntry[];
  bearerToken?: HarnessMcpRedactedSecret;
  oauthClientSecret?: HarnessMcpRedactedSecret;
}

export interface HarnessMcpConfigView {
  /** Hash of the file's content, or null if there is no file. */
  revision: string | null;
  filePath: string;
  /** Whether the running agent has read this revision. Undefined if none is running. */
  isLoaded?: boolean;
  servers: HarnessMcpServerView[];
  imports?: unknown[];
  settings?: unknown;
  /** Set if the file is malformed. */
  error?: string;
}

export const harnessMcpChangeSchema = z.discriminatedUnion('op', [
  z.object({
    op: z.enum(['add', 'update']),
    id: harnessMcpSafeIdSchema,
    server: harnessMcpServerEnvelopeSchema,
    env: z.array(harnessMcpRedactedEntrySchema).optional(),
    headers: z.array(harnessMcpRedactedEntrySchema).optional(),
    bearerToken: harnessMcpRedactedSecretSchema.optional(),
    oauthClientSecret: harnessMcpRedactedSecretSchema.optional(),
  }),
  z.object({ op: z.literal('remove'), id: harnessMcpSafeIdSchema }),
]);
export type HarnessMcpChange = z.infer<typeof harnessMcpChangeSchema>;

export interface HarnessMcpApplyInput {
  /** The revision of the view that the changes are based on. */
  baseRevision: string | null;
  changes: HarnessMcpChange[];
}

export type HarnessMcpApplyResult =
  | { status: 'applied' | 'conflict'; view: HarnessMcpConfigView }
  | { status: 'error'; error: string };

/** What a restart waits for: work of the agent ("task"), or only a request or sign-in to an MCP server ("server"). */
export type RestartBlocker = 'task' | 'server';

/**
 * "busy" means that the restart waits until the agent has finished. The `harnessRestarted` event then contains a higher
 * `restartGeneration` than this result.
 */
export type HarnessReloadResult =
  | { status: 'reloaded' | 'busy'; restartGeneration: number }
  | { status: 'failed'; error: string };

/** A server from the legacy connectors file as it would be imported, without its secrets. */
export interface LegacyMcpConnectorPreview {
  id: string;
  originalType: string;
  kind: 'stdio' | 'url';
  server: HarnessMcpServer;
  env?: HarnessMcpRedactedEntry[];
  headers?: HarnessMcpRedactedEntry[];
  unknownFields: string[];
}
