// Reads vendor-specific parts of messages and tool calls.
import { fileUriToPath } from '@/shared/utils/filePaths';
import { lookupKey } from '@/shared/utils/tolerant';
import { isRecord } from '@/shared/utils/unknownValues';
import { vendorMeta } from './capabilities';

/** The requested model and the model that responded. */
export interface ModelAttribution {
  requestedModelId: string;
  responseModelId: string;
}

/** A background command that a tool call waits for. */
export interface BackgroundWaitCommand {
  command: string;
  startedAt?: string;
}

/** Reads `_meta.vexel` of an agent message chunk. */
export function parseModelAttribution(meta: unknown): ModelAttribution | undefined {
  const { requestedModelId, responseModelId } = vendorMeta(meta);
  return typeof requestedModelId === 'string' && typeof responseModelId === 'string'
    ? { requestedModelId, responseModelId }
    : undefined;
}

/** The subagent session that a tool call's content links to. If there are several links, the first one counts. */
export function readSubagentSessionLink(content: unknown): string | undefined {
  if (!Array.isArray(content)) return undefined;
  const link: unknown = content.find(
    (item) => isRecord(item) && item.type === 'session' && lookupKey.safeParse(item.sessionId).success,
  );
  return isRecord(link) ? (link.sessionId as string) : undefined;
}

/** A file that the agent created, as the timeline shows it. */
export interface GeneratedArtifact {
  uri: string;
  name: string;
  title?: string;
  mimeType?: string;
  size?: number;
}

/** Half of a surrogate pair, which can't be encoded. */
const LONE_SURROGATE = /\p{Surrogate}/gu;

/** Converts an absolute path to a "file:" URI. Segments are percent-encoded, except a Windows drive or share name. */
export function fileUriFromPath(path: string): string {
  const windows = /^([A-Za-z]:[\\/]|\\\\)/.test(path);
  const slashed = windows ? path.replaceAll('\\', '/') : path;
  const share = windows && slashed.startsWith('//');
  const encoded = slashed
    .replace(/^\/+/, '')
    .split('/')
    .map((segment, index) =>
      windows && index === 0 ? segment : encodeURIComponent(segment.replace(LONE_SURROGATE, '\uFFFD')),
    )
    .join('/');
  return share ? `file://${encoded}` : `file:///${encoded}`;
}

/** Characters that are valid in a path, but must be encoded in a URI. */
const UNENCODED = /%(?![\dA-F]{2})|[#?]/gi;

/**
 * Returns the same URI for each way to write a file's path, so that an artifact reported twice is recognised. Other
 * URIs stay unchanged.
 */
export function canonicalizeArtifactUri(uri: string): string {
  const isPath = /^(\/|[A-Za-z]:[\\/]|\\\\)/.test(uri);
  const path = isPath ? uri : fileUriToPath(uri.replace(UNENCODED, encodeURIComponent));
  return path === null ? uri : fileUriFromPath(path);
}
