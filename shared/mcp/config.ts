// The harness's MCP file as the page knows it: a view without secrets, and the changes that it may ask for.
import { z } from 'zod';
import {
  harnessMcpSafeIdSchema,
  harnessMcpServerEnvelopeSchema,
  type HarnessMcpServer,
  type HarnessMcpServerKind,
  type StoredMcpServer,
} from './servers';

/** In a view it only tells whether a value is stored. In a change `clear` removes that value, else `replacement` sets it. */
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
  /** A digest of the file's bytes; null while there is no file. */
  revision: string | null;
  filePath: string;
  servers: HarnessMcpServerView[];
  imports?: unknown[];
  settings?: unknown;
  /** The file is malformed. */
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
  /** The revision of the view from which the changes were prepared. */
  baseRevision: string | null;
  changes: HarnessMcpChange[];
}

export type HarnessMcpApplyResult =
  | { status: 'applied' | 'conflict'; view: HarnessMcpConfigView }
  | { status: 'error'; error: string };

/** What a restart waits for: the agent's work, or just the answer of an MCP server or a sign-in to one. */
export type RestartHindrance = 'task' | 'server';

/** "busy": the restart waits for the harness's work to end, and will have a greater generation than this one. */
export type HarnessReloadResult =
  | { status: 'reloaded' | 'busy'; restartGeneration: number }
  | { status: 'failed'; error: string };

/** A server of the older connectors file, as it would be imported: without its secrets. */
export interface LegacyMcpConnectorPreview {
  id: string;
  originalType: string;
  kind: 'stdio' | 'url';
  server: HarnessMcpServer;
  env?: HarnessMcpRedactedEntry[];
  headers?: HarnessMcpRedactedEntry[];
  unknownFields: string[];
}
