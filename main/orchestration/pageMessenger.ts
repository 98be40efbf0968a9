// Sends all session events to the page. An event whose fields need preparation has its own method. It also remembers
// the slash commands of each folder for a page that loads after they were announced.
import type { Emit, MainEvent, MainEventOf, MainEventType } from '@/bridge/events';
import { captureMessage } from '@/main/core/diagnostics/crashReports';
import { createLogger } from '@/main/core/logging';
import type { FileAttachment } from '@/shared/types/attachment';
import type { AvailableCommand, ModelInfo, PermissionModeInfo } from '@/shared/types/capabilities';
import { type ToolCall, toolCallFields } from '@/shared/types/toolCall';
import type { TurnError } from '@/shared/types/turnError';

const log = createLogger('pageMessenger');

export const MAX_COMMAND_REPLAY_CWDS = 64;

const EMPTY_CATALOG = 'the agent announced a catalog without models';

/** Shows desktop notifications. It decides itself which events deserve one. */
export interface NotificationReceiver {
  onEvent(event: NotifiableEvent): void;
}

export type NotifiableEvent = MainEventOf<'agentDone' | 'error' | 'requestApproval' | 'elicitationRequest'>;

const isNotifiable = (event: MainEvent): event is NotifiableEvent =>
  event.type === 'agentDone' ||
  event.type === 'error' ||
  event.type === 'requestApproval' ||
  event.type === 'elicitationRequest';

/** The fields of an event apart from its type and its session. */
type Fields<T extends MainEventType> = Omit<MainEventOf<T>, 'type' | 'sessionId'>;

export class PageMessenger {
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

  /**
   * Reports that the turn is being stopped, and returns the steers that the agent has not picked up to the composer.
   */
  streamCancelling(sessionId: string, steers: { text: string; attachments: FileAttachment[] }[]): void {
    const steerPrompts = steers.map(({ text }) => text);
    const steerPrompt = steerPrompts.join('\n');
    const attachments = steers.flatMap((steer) => steer.attachments);
    this.post({
      type: 'streamCancelling',
      sessionId,
      ...(steerPrompt && { steerPrompt }),
      ...(attachments.length > 0 && { attachments }),
      ...(steerPrompts.length > 0 && { steerPrompts }),
    });
  }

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

  // ---- Models, permission modes and commands

  globalCapabilities(models?: ModelInfo[], permissionModes?: PermissionModeInfo[]): void {
    if (models?.length === 0) {
      log.error(EMPTY_CATALOG);
      captureMessage(EMPTY_CATALOG, 'error');
    }
    this.post({ type: 'globalCapabilities', models, permissionModes });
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
}
