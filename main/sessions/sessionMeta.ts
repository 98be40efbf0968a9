// What lists show of a session, taken from its record or from its file's unchecked one, and the index that holds it.
import { isDeepStrictEqual } from 'node:util';
import {
  CODE_MODES,
  DEFAULT_PERMISSION_MODE,
  DEFAULT_SESSION_BOARD_FIELDS,
  LEGACY_CODE_MODE,
  SESSION_STATUSES,
  isPermissionMode,
  sessionEnvironmentSchema,
  sessionUsageSchema,
  type Session,
  type SessionMeta,
} from '@/shared/types/session';
import { timestampMs } from '@/shared/utils/timestamps';
import { asNumber, asText } from '@/shared/utils/unknownValues';
import { codeModeIn, healModelId, scopeOf, validScheduledRunMarker, type RawSession } from './sessionRecord';

/** Old records hold times as numbers; whoever compares them reads both. */
const storedTime = (value: unknown) => (asText(value) ?? asNumber(value) ?? '') as string;
const oneOf = <T>(values: readonly T[], value: unknown): T | undefined =>
  (values as readonly unknown[]).includes(value) ? (value as T) : undefined;

export function toMeta(session: Session): SessionMeta {
  return {
    id: session.id,
    acpSessionId: session.acpSessionId,
    environment: session.environment,
    title: session.title,
    createdAt: session.createdAt,
    updatedAt: session.updatedAt,
    lastUserPromptAt: session.lastUserPromptAt,
    scope: session.scope,
    projectId: session.projectId || undefined,
    status: session.status,
    needsInput: session.needsInput,
    needsInputSince: session.needsInputSince,
    archived: session.archived,
    pinned: session.pinned,
    description: session.description,
    commits: session.commits,
    files: session.files,
    additions: session.additions,
    deletions: session.deletions,
    usage: session.usage,
    codeMode: session.codeMode,
    permissionMode: session.permissionMode ?? DEFAULT_PERMISSION_MODE,
    model: session.model,
    isWorktree: session.isWorktree,
    baseRef: session.baseRef,
    cwd: session.cwd,
    ...(session.scheduledRun ? { scheduledRun: session.scheduledRun } : {}),
  };
}

/** The meta of a stored record of any age; nothing for one without an id or without a valid environment. */
export function rawToMeta(raw: RawSession): SessionMeta | null {
  const id = raw.conversationId ?? raw.id;
  const environment = sessionEnvironmentSchema.safeParse(raw.environment);
  if (typeof id !== 'string' || !environment.success) return null;
  const board = DEFAULT_SESSION_BOARD_FIELDS;
  const meta: SessionMeta = {
    id,
    acpSessionId: asText(raw.acpSessionId) ?? asText(raw.sessionId),
    environment: environment.data,
    title: asText(raw.title) ?? '',
    createdAt: storedTime(raw.createdAt),
    updatedAt: storedTime(raw.updatedAt),
    lastUserPromptAt: asText(raw.lastUserPromptAt),
    scope: scopeOf(raw),
    projectId: asText(raw.projectId) || undefined,
    status: oneOf(SESSION_STATUSES, raw.status) ?? board.status,
    needsInput: raw.needsInput === true || raw.reviewReason === 'needs-input',
    needsInputSince: asNumber(raw.needsInputSince) ?? asNumber(raw.reviewSince),
    archived: raw.archived === true,
    pinned: raw.pinned === true,
    description: asText(raw.description) ?? '',
    commits: asNumber(raw.commits) ?? 0,
    files: asNumber(raw.files) ?? 0,
    additions: asNumber(raw.additions) ?? 0,
    deletions: asNumber(raw.deletions) ?? 0,
    usage: raw.usage === undefined ? undefined : sessionUsageSchema.safeParse(raw.usage).data,
    codeMode: codeModeIn(environment.data, oneOf(CODE_MODES, raw.codeMode) ?? LEGACY_CODE_MODE),
    permissionMode: isPermissionMode(raw.permissionMode) ? raw.permissionMode : DEFAULT_PERMISSION_MODE,
    model: healModelId(asText(raw.model)) ?? board.model,
    isWorktree: raw.isWorktree === true,
    baseRef: asText(raw.baseRef) ?? '',
    cwd: asText(raw.cwd),
  };
  const scheduledRun = raw.scheduledRun === undefined ? undefined : validScheduledRunMarker(raw.scheduledRun);
  if (scheduledRun) meta.scheduledRun = scheduledRun;
  return meta;
}

/** Every turn changes these often, and lists get them with the next change of another member. */
const withoutProgress = (meta: SessionMeta) => ({ ...meta, updatedAt: undefined, usage: undefined });

/** Every session's meta, the latest activity first. */
export class MetaIndex {
  private entries: { meta: SessionMeta; time: number }[] = [];

  /** `onChange` is called whenever lists have something new to show. */
  constructor(private readonly onChange: () => void) {}

  /** Replaces the entry of the same session, else adds one. */
  updateIndexEntry(meta: SessionMeta): void {
    const entry = { meta, time: timestampMs(meta.updatedAt) };
    const index = this.entries.findIndex((other) => other.meta.id === meta.id);
    const before = this.entries[index]?.meta;
    if (index < 0) this.entries.push(entry);
    else this.entries[index] = entry;
    this.sort();
    if (!before || !isDeepStrictEqual(withoutProgress(before), withoutProgress(meta))) this.onChange();
  }

  /** Adds many at once, before anybody shows them; of two with the same id the later one stays. */
  fill(metas: readonly SessionMeta[]): void {
    const byId = new Map(this.entries.map((entry) => [entry.meta.id, entry]));
    for (const meta of metas) byId.set(meta.id, { meta, time: timestampMs(meta.updatedAt) });
    this.entries = [...byId.values()];
    this.sort();
  }

  removeIndexEntry(id: string): void {
    this.entries = this.entries.filter((entry) => entry.meta.id !== id);
    this.onChange();
  }

  find(matches: (meta: SessionMeta) => boolean): SessionMeta | undefined {
    return this.entries.find(({ meta }) => matches(meta))?.meta;
  }

  list(): SessionMeta[] {
    return this.entries.map(({ meta }) => meta);
  }

  clear(): void {
    this.entries = [];
  }

  private sort(): void {
    this.entries.sort((a, b) => {
      const difference = b.time - a.time;
      return Number.isNaN(difference) ? String(b.meta.updatedAt).localeCompare(String(a.meta.updatedAt)) : difference;
    });
  }
}
