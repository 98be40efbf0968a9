// Owns the model and the permission mode of each session. The session's record contains the user's latest choices, and
// the agent uses them, except for a prompt that was queued with others.
import type { MainEvent } from '@/bridge/events';
import { errorMessage } from '@/main/core/errors';
import { KeyedQueue } from '@/main/core/keyedWriteQueue';
import { createLogger } from '@/main/core/logging';
import type { PageMessenger } from '@/main/orchestration/pageMessenger';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import { isAuthRequiredError } from '@/main/sessionProvider/turnErrors';
import type { SessionState } from '@/main/sessionProvider/types';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { PERMISSION_MODE_OPTION_ID } from '@/shared/acp/configOptions';
import type { SendContext, SessionConfig } from '@/shared/types/message';
import { getSessionModel, isPermissionMode, type Session } from '@/shared/types/session';
import type { PendingSends } from './pendingSends';

const log = createLogger('messageSender.modeling');
const configLog = createLogger('messageSender.configSync');

type Name = keyof SessionConfig;

/** Where a setting is stored, applied and shown. */
interface Setting<Value> {
  operation: string;
  chosen(record: Session): Value | undefined;
  inForce(state: SessionState): Value | undefined;
  store(sessionStore: SessionStore, sessionId: string, value: Value): Promise<unknown>;
  apply(acpHandler: AcpHandler, acpSessionId: string, value: Value): Promise<unknown>;
  event(sessionId: string, value: Value): MainEvent;
}

const SETTINGS: { [Key in Name]: Setting<SessionConfig[Key]> } = {
  permissionMode: {
    operation: 'setPermissionMode',
    chosen: (record) => record.permissionMode,
    inForce: ({ permissionMode }) => (isPermissionMode(permissionMode) ? permissionMode : undefined),
    store: (sessionStore, id, mode) => sessionStore.updatePermissionMode(id, mode),
    apply: (acpHandler, id, value) =>
      acpHandler.setSessionConfigOption(id, { configId: PERMISSION_MODE_OPTION_ID, value }),
    event: (sessionId, permissionMode) => ({ type: 'permissionModeChanged', sessionId, permissionMode }),
  },
  modelId: {
    operation: 'setModel',
    chosen: getSessionModel,
    inForce: ({ modelId }) => modelId ?? undefined,
    store: (sessionStore, id, modelId) => sessionStore.addModelHistoryEntry(id, modelId),
    apply: (acpHandler, id, modelId) => acpHandler.setModel(id, modelId),
    event: (sessionId, modelId) => ({ type: 'modelChanged', sessionId, modelId }),
  },
};

/** A choice that the agent hasn't answered yet. */
interface Choice<Key extends Name> {
  name: Key;
  value: SessionConfig[Key];
  sessionId: string;
  /** What the session returns to if the agent refuses the choice. */
  before?: SessionConfig[Key];
  /** The same for the prompt that was being sent or answered when the user made the choice. */
  promptBefore?: SessionConfig[Key];
}

export class SessionSettings {
  /** The changes that each session's agent hasn't answered yet. Until then, nobody knows its settings, so prompts wait. */
  private readonly changes = new KeyedQueue();
  /** The latest choice for each session. */
  private readonly latest: { [Key in Name]: Map<string, Choice<Key>> } = {
    permissionMode: new Map(),
    modelId: new Map(),
  };

  constructor(
    private readonly deps: { acpHandler: AcpHandler; sessionStore: SessionStore; pageMessenger: PageMessenger },
    private readonly pendingSends: Pick<PendingSends, 'turnOf'>,
  ) {}

  // ---- Prompts

  /**
   * Returns the settings that the prompt runs with. The user's choices change them until `endPrompt` is called. Call this
   * as soon as the prompt is sent: choices that were made before don't apply to a queued prompt.
   */
  beginPrompt(sessionId: string, { permissionMode, modelId, isQueued }: SendContext): SessionConfig {
    const { sessionStore } = this.deps;
    const config = { permissionMode, modelId: isQueued ? modelId : '' };
    sessionStore.promptSettings.set(sessionId, config);
    // If the disk is full, the prompt is sent anyway.
    if (!isQueued && sessionStore.findMetaSync(sessionId)?.permissionMode !== permissionMode)
      sessionStore.updatePermissionMode(sessionId, permissionMode).catch(() => {});
    return config;
  }

  /** False once the next prompt has begun, which can happen before this one has ended. */
  isCurrent(sessionId: string, config: SessionConfig): boolean {
    return this.deps.sessionStore.promptSettings.get(sessionId) === config;
  }

  endPrompt(sessionId: string, config: SessionConfig): void {
    if (this.isCurrent(sessionId, config)) this.deps.sessionStore.promptSettings.delete(sessionId);
  }

  // ---- Applying the settings

  /** Gives the agent the settings that it has to use now, once it has answered all earlier changes. Rejects if it refuses. */
  syncSessionConfig(sessionId: string): Promise<void> {
    return this.changes.enqueue(sessionId, async () => {
      await this.sync('permissionMode', sessionId);
      await this.sync('modelId', sessionId);
    });
  }

  /** Like `syncSessionConfig`, for an agent that may continue without a prompt. If it refuses, the user is told. */
  async restore(sessionId: string): Promise<void> {
    await this.syncSessionConfig(sessionId).catch((error: unknown) => this.warn(error));
  }

  private async sync<Key extends Name>(name: Key, sessionId: string): Promise<void> {
    const { acpHandler, sessionStore } = this.deps;
    const prompt = sessionStore.promptSettings.get(sessionId);
    if (prompt?.refusal?.name === name) throw prompt.refusal.error;
    const wanted = prompt?.[name] ?? (await this.chosen(name, sessionId));
    const state = acpHandler.getSessionState(sessionId);
    if (!state || !wanted || state[name] === wanted) return;
    configLog.info({ acpSessionId: state.acpSessionId, from: state[name], to: wanted }, `updating ${name}`);
    await SETTINGS[name].apply(acpHandler, state.acpSessionId, wanted);
  }

  private async chosen<Key extends Name>(name: Key, sessionId: string): Promise<SessionConfig[Key] | undefined> {
    const record = await this.deps.sessionStore.get(sessionId);
    return record ? SETTINGS[name].chosen(record) : undefined;
  }

  /**
   * Passes on what the user has chosen while there was no connection to the agent. If the agent refuses, the user must see
   * what is in force.
   */
  async passOn<Key extends Name>(name: Key, sessionId: string): Promise<void> {
    const { acpHandler, sessionStore } = this.deps;
    try {
      await this.changes.enqueue(sessionId, () => this.sync(name, sessionId));
    } catch (error) {
      this.warn(error);
      const state = acpHandler.getSessionState(sessionId);
      const inForce = state && SETTINGS[name].inForce(state);
      const prompt = sessionStore.promptSettings.get(sessionId);
      const isOwn = !prompt || prompt[name] === (await this.chosen(name, sessionId));
      if (!inForce || !isOwn || this.latest[name].has(sessionId)) return;
      if (prompt) prompt[name] = inForce;
      await this.keep(name, inForce, sessionId);
    }
  }

  private warn(error: unknown): void {
    this.deps.pageMessenger.post({ type: 'notify', level: 'warn', message: errorMessage(error) });
  }

  /** Shows and stores the value to which the session returns. */
  private async keep<Key extends Name>(name: Key, value: SessionConfig[Key], sessionId: string): Promise<void> {
    this.deps.pageMessenger.post(SETTINGS[name].event(sessionId, value));
    await SETTINGS[name].store(this.deps.sessionStore, sessionId, value);
  }

  // ---- The user's choices

  /** Returns the choices that the agent hasn't answered yet. The session's record may not contain them. */
  latestChoices(sessionId: string): Partial<SessionConfig> {
    const { permissionMode, modelId } = this.latest;
    return { permissionMode: permissionMode.get(sessionId)?.value, modelId: modelId.get(sessionId)?.value };
  }

  /**
   * Stores the choice, and passes it on to the agent without waiting for anything. If the agent doesn't have the session
   * open, the next prompt does that. Rejects if the choice can't be stored or is refused.
   */
  async choose<Key extends Name>(name: Key, value: SessionConfig[Key], sessionId: string): Promise<void> {
    const latest = this.latest[name];
    const prompt = this.deps.sessionStore.promptSettings.get(sessionId);
    // The agent may refuse the previous choice too, so neither may return to that one.
    const { before, promptBefore = prompt?.[name] } = latest.get(sessionId) ?? {};
    if (prompt) {
      prompt[name] = value;
      if (prompt.refusal?.name === name) delete prompt.refusal;
    }
    const choice = { name, value, sessionId, before, promptBefore };
    latest.set(sessionId, choice);
    // The page already shows the choice. If this event came later, it could replace a newer one there.
    this.deps.pageMessenger.post(SETTINGS[name].event(sessionId, value));
    const changed = this.change(choice);
    this.changes.enqueue(sessionId, () => changed).catch(() => {});
    try {
      await changed;
    } finally {
      if (latest.get(sessionId) === choice) latest.delete(sessionId);
      // The agent may have answered a newer choice first.
      else await this.restore(sessionId);
    }
  }

  private async change<Key extends Name>(choice: Choice<Key>): Promise<void> {
    const { name, value, sessionId } = choice;
    const { acpHandler, pageMessenger, sessionStore } = this.deps;
    const { operation, chosen, store, apply } = SETTINGS[name];
    const record = await sessionStore.get(sessionId);
    if (!record) {
      log.warn(`${operation}: session ${sessionId} not found`);
      return;
    }
    log.info({ sessionId }, `${operation}: ${chosen(record) ?? '(none)'} -> ${value}`);
    choice.before ??= chosen(record);
    const latest = () => this.latest[name].get(sessionId);
    let state: SessionState | null = null;
    try {
      await store(sessionStore, sessionId, value);
      state = acpHandler.getSessionState(sessionId);
      if (state) await apply(acpHandler, state.acpSessionId, value);
    } catch (error) {
      // If the session was closed in the meantime, the agent that opens it next receives the choice.
      if (state && acpHandler.getSessionState(sessionId) !== state) return;
      if (isAuthRequiredError(error)) pageMessenger.post({ type: 'authRequired', sessionId });
      if (latest() === choice) await this.revert(choice, error);
      throw error;
    }
    const newer = latest();
    if (newer) newer.before = value;
    if (newer && choice.promptBefore) newer.promptBefore = value;
  }

  private async revert<Key extends Name>({ name, sessionId, ...choice }: Choice<Key>, error: unknown): Promise<void> {
    const { acpHandler, sessionStore } = this.deps;
    const { inForce, apply } = SETTINGS[name];
    const state = acpHandler.getSessionState(sessionId);
    const before = choice.before ?? (state ? inForce(state) : undefined);
    const prompt = sessionStore.promptSettings.get(sessionId);
    if (prompt?.[name] === choice.value) {
      prompt[name] = choice.promptBefore ?? before ?? choice.value;
      if (!this.pendingSends.turnOf(sessionId)) prompt.refusal = { name, error };
    }
    const wanted = prompt?.[name] ?? before;
    // An agent that hasn't answered may still apply the choice.
    if (state && wanted && state[name] !== wanted) apply(acpHandler, state.acpSessionId, wanted).catch(() => {});
    if (before) await this.keep(name, before, sessionId);
  }
}
