// Creates and changes session records, and merges the messages of a running turn with the stored ones.
import { randomUUID } from 'node:crypto';
import { createLogger } from '@/main/core/logging';
import type { Project } from '@/shared/types/project';
import { DEFAULT_CODE_MODE, type Session } from '@/shared/types/session';
import { codeModeIn, readSession } from '@/shared/types/storedSession';
import type { ChatMessage } from '@/shared/types/transcript';
import { deriveSessionTitle } from '@/shared/utils/sessions';

const log = createLogger('sessionStore');

const DEFAULT_TITLE = 'New conversation';

/** Whether somebody chose the title. Otherwise, it is a default or the beginning of the first prompt. */
export const hasChosenTitle = ({ title, firstPrompt }: Pick<Session, 'title' | 'firstPrompt'>): boolean =>
  !['', DEFAULT_TITLE, deriveSessionTitle(firstPrompt)].includes(title);

/** Fields that aren't given get their defaults. */
export function newSessionRecord(given: Partial<Session>): Session {
  const now = new Date().toISOString();
  return readSession({
    id: randomUUID(),
    ...given,
    title: given.title ?? DEFAULT_TITLE,
    codeMode: given.codeMode ?? DEFAULT_CODE_MODE,
    createdAt: now,
    updatedAt: now,
  });
}

/** A patch counts as activity, unless it only changes whether the session is archived. */
export function patchedRecord(current: Session, patch: Partial<Session>): Session {
  const given = Object.entries(patch).filter(([, value]) => value !== undefined);
  const isArchiveOnly = given.length === 1 && typeof patch.archived === 'boolean';
  return {
    ...current,
    ...Object.fromEntries(given),
    ...(patch.permissionMode && { chosenAt: { ...current.chosenAt, permissionMode: Date.now() } }),
    codeMode: codeModeIn(current.environment, patch.codeMode ?? current.codeMode),
    createdAt: current.createdAt,
    updatedAt: isArchiveOnly ? current.updatedAt : new Date().toISOString(),
  };
}

/** Whether a prompt with this id is in the conversation or in its queue. */
export const containsPrompt = ({ messages, queuedMessages }: Session, id: string): boolean =>
  messages.some((message) => message.role === 'user' && message.messageId === id) ||
  !!queuedMessages?.some((message) => message.id === id);

/** Moves the messages to the end, so that everything that lists show is at the beginning of the file. */
export function messagesLast<T extends { messages?: unknown }>(record: T): T {
  const { messages, ...rest } = record;
  return { ...rest, messages } as T;
}

/** Adds the prompt after the first `baselineMessageCount` messages to those returned to the composer. */
export function withTakenBack({ takenBack = [], messages }: Session, baselineMessageCount = messages.length) {
  const from = messages[baselineMessageCount]?.timestamp;
  return from === undefined ? takenBack : [...takenBack, { from, to: Date.now() }];
}

/** Returns the stored messages from before the turn, followed by the turn's own. */
export function mergeTurnWindow(
  persisted: readonly ChatMessage[],
  turn: readonly ChatMessage[],
  baselineMessageCount = persisted.length,
): ChatMessage[] {
  if (baselineMessageCount > persisted.length) {
    log.warn(
      { baselineMessageCount, persistedLength: persisted.length },
      'mergeTurnWindow: baseline beyond persisted history; keeping persisted tail',
    );
  }
  return [...persisted.slice(0, baselineMessageCount), ...turn];
}

/** Finds a record's project by the stored repository or name, and corrects the project id. */
export function reconcileProjectId(
  session: Pick<Session, 'projectId' | 'repo' | 'project'>,
  projects: readonly Project[],
): void {
  const { repo, project } = session;
  const named = [project, repo].filter(Boolean);
  const found =
    projects.find(({ id }) => named.includes(id)) ??
    (repo ? projects.find(({ repository }) => repository === repo) : undefined) ??
    (project ? projects.find(({ name }) => name === project) : undefined) ??
    projects.find(({ id }) => id === session.projectId);
  if (found) {
    session.projectId = found.id;
    return;
  }
  const endingInRepo = repo ? projects.filter(({ repository }) => repository.endsWith(`/${repo}`)) : [];
  if (endingInRepo.length === 1) session.projectId = endingInRepo[0]!.id;
}
