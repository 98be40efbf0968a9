// Vendor readings of message and tool-call content.
import { fileUriToPath } from '@/shared/utils/filePaths';
import { lookupKey } from '@/shared/utils/tolerant';
import { isRecord } from '@/shared/utils/unknownValues';
import { vendorMeta } from './capabilities';

/** Which model was asked for and which one answered. */
export interface ModelAttribution {
  requestedModelId: string;
  responseModelId: string;
}

/** A command in the background that a tool call waits for. */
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

/** The subagent session that a tool call's content links to; the first link wins. */
export function readSubagentSessionLink(content: unknown): string | undefined {
  if (!Array.isArray(content)) return undefined;
  const link: unknown = content.find(
    (item) => isRecord(item) && item.type === 'session' && lookupKey.safeParse(item.sessionId).success,
  );
  return isRecord(link) ? (link.sessionId as string) : undefined;
}

/** Files that the agent made, as the timeline shows them. */
export interface GeneratedArtifact {
  uri: string;
  name: string;
  title?: string;
  mimeType?: string;
  size?: number;
}

/** Half a character, which cannot be encoded. */
const LONE_SURROGATE = /\p{Surrogate}/gu;

/** An absolute path as a "file:" URI: every segment percent-encoded, a Windows drive and a share name kept. */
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

/** What a path may hold but an address may not, where nobody encoded it. */
const UNENCODED = /%(?![\dA-F]{2})|[#?]/gi;

/** One spelling for each file, so that an artifact reported twice is recognised; other URIs stay as they are. */
export function canonicalizeArtifactUri(uri: string): string {
  const isPath = /^(\/|[A-Za-z]:[\\/]|\\\\)/.test(uri);
  const path = isPath ? uri : fileUriToPath(uri.replace(UNENCODED, encodeURIComponent));
  return path === null ? uri : fileUriFromPath(path);
}
