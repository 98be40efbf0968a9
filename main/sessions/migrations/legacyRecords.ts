// Sessions from the records of the first storage layout, which kept a conversation and its card on the board apart.
import { z } from 'zod';
import {
  DEFAULT_PERMISSION_MODE,
  DEFAULT_SESSION_BOARD_FIELDS,
  LEGACY_CODE_MODE,
  LOCAL_SESSION_ENVIRONMENT,
  permissionModeSchema,
  sessionScopeSchema,
  sessionStatusSchema,
} from '@/shared/types/session';
import { ifUsable, optionalNumber, optionalText } from '@/shared/utils/tolerant';
import type { RawSession } from '../sessionRecord';

const optionalFlag = ifUsable(z.boolean());
/** Kept as it is stored: whoever compares session times reads both. */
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
  /** Not `ifUsable`: without its messages a conversation would be imported empty. */
  messages: z.array(z.unknown()).optional(),
  modelHistory: ifUsable(z.array(z.unknown())),
  cwd: optionalText,
});
export type LegacyConversation = z.infer<typeof legacyConversationSchema>;

export const legacyTaskSchema = z.object({
  ...common,
  conversationId: z.string(),
  repo: optionalText,
  description: optionalText,
  status: ifUsable(sessionStatusSchema),
  needsInput: optionalFlag,
  needsInputSince: optionalNumber,
  reviewReason: optionalText,
  reviewSince: optionalNumber,
  blockedBy: ifUsable(z.array(z.string())),
  model: optionalText,
  archived: optionalFlag,
  commits: optionalNumber,
  files: optionalNumber,
  additions: optionalNumber,
  deletions: optionalNumber,
  baseRef: optionalText,
});
export type LegacyTask = z.infer<typeof legacyTaskSchema>;

export const legacyId = ({ conversationId, id }: { conversationId?: string; id?: string }): string =>
  conversationId || id || '';

/** The fields of the board that a task decides. */
function boardFields(task: LegacyTask): RawSession {
  const { status, model, archived, commits, files, additions, deletions } = DEFAULT_SESSION_BOARD_FIELDS;
  return {
    status: task.status ?? status,
    needsInput: task.needsInput ?? task.reviewReason === 'needs-input',
    needsInputSince: task.needsInputSince ?? task.reviewSince,
    blockedBy: task.blockedBy ?? [],
    model: task.model ?? model,
    archived: task.archived ?? archived,
    commits: task.commits ?? commits,
    files: task.files ?? files,
    additions: task.additions ?? additions,
    deletions: task.deletions ?? deletions,
  };
}

export function mergeConversationAndTask(
  conversation: LegacyConversation,
  task: LegacyTask | undefined,
  defaultProjectIds: ReadonlySet<string>,
): RawSession {
  const now = new Date().toISOString();
  const scope = task?.mode ?? conversation.scope ?? conversation.mode ?? 'code';
  const projectId = (task?.projectId || conversation.projectId || '').trim();
  const isInProject = projectId !== '' && !defaultProjectIds.has(projectId);
  const worktreePath = scope === 'chat' ? undefined : task?.worktreePath || conversation.worktreePath;
  const isWorktree = Boolean(worktreePath) || (scope === 'code' && isInProject);
  const cwd = worktreePath || conversation.cwd;
  const createdAt = conversation.createdAt || now;
  return {
    ...DEFAULT_SESSION_BOARD_FIELDS,
    id: legacyId(conversation),
    acpSessionId: conversation.sessionId,
    title: task?.title || conversation.title || '',
    createdAt,
    updatedAt: conversation.updatedAt || now,
    // Without it, the agent's terminal would take the card's description for a first prompt that is still to be sent.
    lastUserPromptAt: createdAt,
    scope,
    projectId,
    project: task?.project || conversation.project,
    repo: task?.repo ?? '',
    environment: LOCAL_SESSION_ENVIRONMENT,
    description: task?.description ?? '',
    permissionMode: task?.permissionMode ?? conversation.permissionMode ?? DEFAULT_PERMISSION_MODE,
    codeMode: LEGACY_CODE_MODE,
    ...(task && boardFields(task)),
    // A worktree that is still to be made must begin somewhere, or the session could never go on.
    baseRef: task?.baseRef || (isWorktree && !cwd ? 'HEAD' : ''),
    isWorktree,
    modelHistory: conversation.modelHistory ?? [],
    cwd,
    messages: conversation.messages ?? [],
  };
}

/** A card on the board whose conversation never began. */
export function orphanTaskToSession(task: LegacyTask, defaultProjectIds: ReadonlySet<string>): RawSession {
  const { createdAt, updatedAt } = task;
  const id = legacyId(task);
  return mergeConversationAndTask({ id, title: id, createdAt, updatedAt }, task, defaultProjectIds);
}
