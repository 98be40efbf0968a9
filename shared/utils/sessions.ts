// Titles, ids and properties of sessions that both sides determine in the same way.
import { isRemoteSession, type Session } from '../types/session';
import { imageReferenceWireText } from './imageReferences';
import { truncate } from './truncate';

const MAX_TITLE_CHARS = 80;
export const DEFAULT_SESSION_TITLE = 'New session';

/** Uses the first line that isn't empty, and truncates it if necessary. */
export function deriveSessionTitle(description: string): string {
  const line =
    imageReferenceWireText(description)
      .split('\n')
      .map((text) => text.trim())
      .find(Boolean) ?? DEFAULT_SESSION_TITLE;
  return truncate(line, MAX_TITLE_CHARS);
}

/** The title of a conversation in the agent's records. Some of its logs contain JSON instead of a title. */
export function sessionDisplayTitle(title: string | null | undefined): string {
  if (!title || isJsonObject(title)) return 'Untitled session';
  return title;
}

function isJsonObject(text: string): boolean {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' && value !== null;
  } catch {
    return false;
  }
}

/** The session's working directory, if it is on this machine. A remote session may use a path that also exists here. */
export const localCwd = (
  session: Partial<Pick<Session, 'cwd' | 'environment'>> | null | undefined,
): string | undefined => (session && !isRemoteSession(session) ? session.cwd : undefined);

/** Whether the conversation belongs to the agent's own terminal interface. Only that interface may then continue it. */
export const isInTerminal = ({ scope, codeMode }: Pick<Session, 'scope' | 'codeMode'>): boolean =>
  scope === 'code' && codeMode === 'cli';

/** A new id for a compaction's row in a conversation. */
export const compactionMarkerId = (): string => `compaction:${crypto.randomUUID()}`;
