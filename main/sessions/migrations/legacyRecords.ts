// Creates sessions from the records of the first storage layout, which stored a conversation and its card on the board
// separately.
import { z } from 'zod';
import { LOCAL_SESSION_ENVIRONMENT, permissionModeSchema, sessionScopeSchema } from '@/shared/types/session';
import type { RawSession } from '@/shared/types/storedSession';
import { ifUsable, optionalText } from '@/shared/utils/tolerant';

/** Repaired when the session's record is read. */
const asStored = z.unknown().optional();
/** Kept as stored, because the functions that compare session times accept both types. */
const optionalTime = ifUsable(z.string().or(z.number()));

const common = {
  id: optionalText,
  title: optionalText,
  createdAt: optionalTime,
  updatedAt: optionalTime,
  mode: ifUsable(sessionScopeSchema),
  project: optionalText,
  projectId: optionalText,
  permissionMode: ifUsable(permissionModeSchema),
  worktreePath: optionalText,
};

export const legacyConversationSchema = z.object({
  ...common,
  conversationId: optionalText,
  sessionId: optionalText,
  scope: ifUsable(sessionScopeSchema),
  /** Not `ifUsable`, which would import a conversation with unreadable messages as an empty one. */
  messages: z.array(z.unknown()).optional(),
  modelHistory: ifUsable(z.array(z.unknown())),
  cwd: optionalText,
});
export type LegacyConversation = z.infer<typeof legacyConversationSchema>;

export const legacyTaskSchema = z.object({
  ...common,
  conversationId: z.string(),
  baseRef: optionalText,
  repo: asStored,
  description: asStored,
  status: asStored,
  needsInput: asStored,
  needsInputSince: asStored,
  reviewReason: asStored,
  reviewSince: asStored,
  blockedBy: asStored,
  model: asStored,
  archived: asStored,
  commits: asStored,
  files: asStored,
  additions: asStored,
  deletions: asStored,
});
export type LegacyTask = z.infer<typeof legacyTaskSchema>;

export const legacyId = ({ conversationId, id }: { conversationId?: string; id?: string }): string =>
  conversationId || id || '';

/** Fields that are left out here get the defaults of an old record when the session is read. */
export function mergeConversationAndTask(
  conversation: LegacyConversation,
  task: LegacyTask | undefined,
  defaultProjectIds: ReadonlySet<string>,
): RawSession {
  const now = new Date().toISOString();
  const {
    conversationId: _id,
    mode,
    worktreePath: taskPath,
    title,
    project,
    permissionMode,
    baseRef,
    ...board
  }: Partial<LegacyTask> = task ?? {};
  const scope = mode ?? conversation.scope ?? conversation.mode ?? 'code';
  const projectId = (board.projectId || conversation.projectId || '').trim();
  const isInProject = projectId !== '' && !defaultProjectIds.has(projectId);
  const worktreePath = scope === 'chat' ? undefined : taskPath || conversation.worktreePath;
  const isWorktree = Boolean(worktreePath) || (scope === 'code' && isInProject);
  const cwd = worktreePath || conversation.cwd;
  return {
    ...board,
    id: legacyId(conversation),
    acpSessionId: conversation.sessionId,
    title: title || conversation.title,
    createdAt: conversation.createdAt || now,
    updatedAt: conversation.updatedAt || now,
    scope,
    projectId,
    project: project || conversation.project,
    environment: LOCAL_SESSION_ENVIRONMENT,
    permissionMode: permissionMode ?? conversation.permissionMode,
    // A worktree that hasn't been created yet needs a starting point, or the session could never continue.
    baseRef: baseRef || (isWorktree && !cwd ? 'HEAD' : undefined),
    isWorktree,
    modelHistory: conversation.modelHistory,
    cwd,
    messages: conversation.messages ?? [],
  };
}

/** Converts a card on the board whose conversation never began. */
export function orphanTaskToSession(task: LegacyTask, defaultProjectIds: ReadonlySet<string>): RawSession {
  const { createdAt, updatedAt } = task;
  const id = legacyId(task);
  return mergeConversationAndTask({ id, title: id, createdAt, updatedAt }, task, defaultProjectIds);
}
