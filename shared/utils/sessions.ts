// Texts and ids that both halves make for sessions, in the same way.
import { isRemoteSession, type Session } from '../types/session';
import { imageReferenceWireText } from './imageReferences';

const MAX_TITLE_CHARS = 80;
export const DEFAULT_SESSION_TITLE = 'New session';

/** The first line that says something, cut when long. */
export function deriveSessionTitle(description: string): string {
  const line =
    imageReferenceWireText(description)
      .split('\n')
      .map((text) => text.trim())
      .find(Boolean) ?? DEFAULT_SESSION_TITLE;
  return line.length > MAX_TITLE_CHARS ? `${line.slice(0, MAX_TITLE_CHARS)}…` : line;
}

/** The title of a conversation as the agent keeps it. Some of its logs bear data in place of a title. */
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

/** Where a session works on this machine. A folder of its workspace may have the same name as one here. */
export const localCwd = (
  session: Partial<Pick<Session, 'cwd' | 'environment'>> | null | undefined,
): string | undefined => (session && !isRemoteSession(session) ? session.cwd : undefined);

/** Its conversation belongs to the agent's own interface in a terminal: nothing else may go on with it. */
export const isInTerminal = ({ scope, codeMode }: Pick<Session, 'scope' | 'codeMode'>): boolean =>
  scope === 'code' && codeMode === 'cli';

/** A new id for a compaction's row in a conversation. */
export const compactionMarkerId = (): string => `compaction:${crypto.randomUUID()}`;
