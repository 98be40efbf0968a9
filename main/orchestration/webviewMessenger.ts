// Sends all session events to the page, with one method for each, so that an event always has the same fields. It also
// remembers the slash commands of each folder for a page that loads after they were announced.
import type { Emit, MainEvent, MainEventOf, MainEventType } from '@/bridge/events';
import { captureMessage } from '@/main/core/diagnostics/crashReports';
import { createLogger } from '@/main/core/logging';
import type { GeneratedArtifact, ModelAttribution } from '@/shared/acp/content';
import type { FileAttachment } from '@/shared/types/attachment';
import type { AvailableCommand, ModelInfo, PermissionModeInfo } from '@/shared/types/capabilities';
import type { PermissionMode, SessionUsage } from '@/shared/types/session';
import { type ToolCall, toolCallFields } from '@/shared/types/toolCall';
import type { TodoItem } from '@/shared/types/transcript';
import type { TurnError } from '@/shared/types/turnError';

const log = createLogger('webviewMessenger');

export const MAX_COMMAND_REPLAY_CWDS = 64;

const EMPTY_CATALOG = 'the agent announced a catalog without models';

/** Shows desktop notifications. It decides itself which events deserve one. */
export interface NotificationReceiver {
  onEvent(event: NotifiableEvent): void;
}

type NotifiableType = 'agentDone' | 'error' | 'requestApproval' | 'elicitationRequest';
export type NotifiableEvent = Extract<MainEvent, { type: NotifiableType }>;

const isNotifiable = (event: MainEvent): event is NotifiableEvent =>
  event.type === 'agentDone' ||
  event.type === 'error' ||
  event.type === 'requestApproval' ||
  event.type === 'elicitationRequest';

/** The fields of an event apart from its type and its session. */
type Fields<T extends MainEventType> = Omit<MainEventOf<T>, 'type' | 'sessionId'>;

export class WebviewMessenger {
  private emit: Emit | undefined;
  private readonly nativeNotifications: NotificationReceiver | undefined;
  /** Keyed by folder, and ordered by the latest announcement, oldest first. */
  private readonly lastAvailableCommands = new Map<string, AvailableCommand[]>();

  constructor({ nativeNotifications }: { nativeNotifications?: NotificationReceiver } = {}) {
    this.nativeNotifications = nativeNotifications;
  }

  setEmitter(emit: Emit | undefined): void {
    this.emit = emit;
  }

  post(event: MainEvent): void {
    this.emit?.(event);
    if (this.nativeNotifications && isNotifiable(event)) this.nativeNotifications.onEvent(event);
  }

  // ---- Streaming

  /** For a prompt that the page has not displayed itself. Must be sent before the `streamStart` of its turn. */
  userMessageSent(sessionId: string, text: string, attachments?: FileAttachment[]): void {
    this.post({ type: 'userMessageSent', sessionId, text, attachments });
  }

  streamStart(sessionId: string): void {
    this.post({ type: 'streamStart', sessionId });
  }

  backgroundRunStarted(sessionId: string, reason: string): void {
    this.post({ type: 'backgroundRunStarted', sessionId, reason });
  }

  streamToken(sessionId: string, messageId: string, token: string, attribution?: ModelAttribution): void {
    this.post(
      attribution
        ? { type: 'streamToken', sessionId, messageId, token, attribution }
        : { type: 'streamToken', sessionId, messageId, token },
    );
  }

  streamEnd(sessionId: string): void {
    this.post({ type: 'streamEnd', sessionId });
  }

  artifact(sessionId: string, artifact: GeneratedArtifact, messageId?: string): void {
    this.post({ type: 'artifact', sessionId, artifact, messageId });
  }

  thinkToken(sessionId: string, messageId: string, token: string): void {
    this.post({ type: 'thinkToken', sessionId, messageId, token });
  }

  thinkDone(sessionId: string, messageId: string, durationMs?: number): void {
    this.post({ type: 'thinkDone', sessionId, messageId, durationMs });
  }

  // ---- Tool calls. Callers may pass objects with more fields than the page should receive.

  toolCall(sessionId: string, { toolCallId, status, ...call }: Fields<'toolCall'> & Partial<ToolCall>): void {
    // Diffs are sent separately, with an update.
    const { diffs: _diffs, ...announced } = toolCallFields(call);
    this.post({ type: 'toolCall', sessionId, toolCallId, status, ...announced });
  }

  toolCallUpdate(sessionId: string, { toolCallId, status, ...call }: Omit<Fields<'toolCallUpdate'>, 'restored'>): void {
    this.post({ type: 'toolCallUpdate', sessionId, toolCallId, status, ...toolCallFields(call) });
  }

  toolCallResult(sessionId: string, { toolCallId, success, ...call }: Fields<'toolCallResult'>): void {
    this.post({ type: 'toolCallResult', sessionId, toolCallId, success, ...toolCallFields(call) });
  }

  // ---- Turns

  error(sessionId: string, error: string | TurnError, detail?: string): void {
    const failure: TurnError = typeof error === 'string' ? { text: error, detail } : error;
    this.post({
      type: 'error',
      sessionId,
      text: failure.text,
      ...(failure.detail && { detail: failure.detail }),
      ...(failure.kind && { kind: failure.kind }),
      ...(failure.retryAtMs !== undefined && { retryAtMs: failure.retryAtMs }),
    });
  }

  agentActivity(sessionId: string, event: Fields<'agentActivity'>['event']): void {
    this.post({ type: 'agentActivity', sessionId, event });
  }

  routedModel(sessionId: string, requestedModelId: string, routedModelId: string): void {
    this.post({ type: 'routedModel', sessionId, requestedModelId, routedModelId });
  }

  authRequired(sessionId: string): void {
    this.post({ type: 'authRequired', sessionId });
  }

  agentDone(sessionId: string, aborted = false, stopReason?: string): void {
    this.post({ type: 'agentDone', sessionId, aborted, ...(stopReason !== undefined && { stopReason }) });
  }

  // ---- Questions to the user

  requestApproval(sessionId: string, request: Fields<'requestApproval'>): void {
    this.post({ type: 'requestApproval', sessionId, ...request });
  }

  approvalCancelled(sessionId: string, toolCallIds: string[], subagentSessionId?: string): void {
    this.post({ type: 'approvalCancelled', sessionId, toolCallIds, subagentSessionId });
  }

  /** The session id is null if the agent's session doesn't belong to any of the application's. */
  elicitationRequest(request: Omit<MainEventOf<'elicitationRequest'>, 'type'>): void {
    this.post({ type: 'elicitationRequest', ...request });
  }

  elicitationCancelled(sessionId: string, requestId: string, subagentSessionId?: string): void {
    this.post({ type: 'elicitationCancelled', sessionId, subagentSessionId, requestId });
  }

  // ---- Models, permission modes and commands

  globalCapabilities(models?: ModelInfo[], permissionModes?: PermissionModeInfo[]): void {
    if (models?.length === 0) {
      log.error(EMPTY_CATALOG);
      captureMessage(EMPTY_CATALOG, 'error');
    }
    this.post({ type: 'globalCapabilities', models, permissionModes });
  }

  sessionCapabilities(
    sessionId: string,
    models?: ModelInfo[],
    permissionModes?: PermissionModeInfo[],
    modelThinkingSupported = false,
  ): void {
    this.post({ type: 'sessionCapabilities', sessionId, models, permissionModes, modelThinkingSupported });
  }

  modelChanged(sessionId: string, modelId: string): void {
    this.post({ type: 'modelChanged', sessionId, modelId });
  }

  permissionModeChanged(sessionId: string, permissionMode: PermissionMode): void {
    this.post({ type: 'permissionModeChanged', sessionId, permissionMode });
  }

  sessionAvailableCommands(sessionId: string, commands: AvailableCommand[]): void {
    this.post({ type: 'sessionAvailableCommands', sessionId, commands });
  }

  cwdAvailableCommands(cwd: string, commands: AvailableCommand[]): void {
    const memory = this.lastAvailableCommands;
    memory.delete(cwd);
    const [oldest] = memory.size >= MAX_COMMAND_REPLAY_CWDS ? memory.keys() : [];
    memory.set(cwd, commands);
    if (oldest !== undefined) this.clearAvailableCommands(oldest);
    this.post({ type: 'cwdAvailableCommands', cwd, commands });
  }

  /**
   * Returns the known commands, oldest first. For a page that has just loaded, pass each pair to `cwdAvailableCommands`
   * again.
   */
  getLastAvailableCommands(): [cwd: string, commands: AvailableCommand[]][] {
    return [...this.lastAvailableCommands];
  }

  /** Forgets the commands of one folder, or of all folders. */
  clearAvailableCommands(cwd?: string): void {
    for (const known of cwd === undefined ? [...this.lastAvailableCommands.keys()] : [cwd]) {
      if (this.lastAvailableCommands.delete(known)) this.post({ type: 'availableCommandsInvalidated', cwd: known });
    }
  }

  // ---- Steering, usage, todos

  /**
   * Reports that the turn is being stopped, and returns the steers that the agent has not picked up to the composer.
   * `steerPrompt` contains their joined texts.
   */
  streamCancelling(
    sessionId: string,
    steerPrompt?: string,
    attachments?: FileAttachment[],
    steerPrompts?: string[],
  ): void {
    this.post({
      type: 'streamCancelling',
      sessionId,
      ...(steerPrompt && { steerPrompt }),
      ...(attachments?.length && { attachments }),
      ...(steerPrompts?.length && { steerPrompts }),
    });
  }

  steerAcknowledged(sessionId: string, text: string): void {
    this.post({ type: 'steerAcknowledged', sessionId, text });
  }

  steerQueueDropped(sessionId: string, steering: string[]): void {
    this.post({ type: 'steerQueueDropped', sessionId, steering });
  }

  usageUpdate(sessionId: string, usage: SessionUsage): void {
    this.post({ type: 'usageUpdate', sessionId, ...usage });
  }

  todosUpdate(sessionId: string, todos: TodoItem[]): void {
    this.post({ type: 'todosUpdate', sessionId, todos });
  }
}
