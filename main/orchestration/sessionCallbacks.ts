// Handles everything that the agent reports apart from a turn's stream: titles, commands, catalogs, usage, subagents
// and questions. The agent uses its own session ids. This file finds the application's session for each report and
// turns the report into an event for the page, a write, or a change of status. If the session isn't bound yet, commands
// and replayed subagents wait until it is; most other reports are dropped.
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import type { SessionRegistry } from '@/main/sessionProvider/handler/sessionRegistry';
import { applyConfigOptionUpdate } from '@/main/sessionProvider/handler/sessionState';
import type { ElicitationParams, JsonRecord, SessionCallbacks } from '@/main/sessionProvider/types';
import { readModels, readPermissionModes } from '@/shared/acp/configOptions';
import { readVendorNotification } from '@/shared/acp/notifications';
import {
  EXT_AGENT_ACTIVITY_NOTIFICATION,
  EXT_BACKGROUND_RUN_END_NOTIFICATION,
  EXT_BACKGROUND_RUN_START_NOTIFICATION,
  EXT_NOTIFICATION_TYPE,
  EXT_QUEUE_DROPPED_NOTIFICATION,
  EXT_ROUTED_MODEL_NOTIFICATION,
} from '@/shared/acp/vendor';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { AvailableCommand } from '@/shared/types/capabilities';
import { CommandAdvertisementBuffer } from './commandAdvertisementBuffer';
import { describeElicitation } from './elicitationForm';
import type { SessionStatusPolicy } from './sessionStatusPolicy';
import type { PageMessenger } from './pageMessenger';

const log = createLogger('SessionCallbackDispatcher');

/** Notified when an unprompted turn begins and ends. */
export interface RunBoundary {
  onRunStart(sessionId: string, acpSessionId: string, reason?: string): void;
  onRunEnd(sessionId: string, stopReason?: string): void;
}

/** Knows the steers that the agents haven't picked up yet. */
export interface SteerReceiver {
  has(sessionId: string, text: string): boolean;
  /** Called when the agent has removed these steers from its queue without using them. */
  dropped(sessionId: string, texts: string[]): void;
}

export interface SessionCallbackDeps {
  registry: SessionRegistry;
  pageMessenger: PageMessenger;
  sessionStore: Pick<SessionStore, 'findMetaSync' | 'acceptTitle' | 'updateUsage'>;
  sessionStatusPolicy: Pick<SessionStatusPolicy, 'promptArrived' | 'compactionStarted' | 'compactionEnded'>;
}

type Post = (sessionId: string) => void;
type RequestsCancelled = (sessionId: string) => void;

/** Subagent events of a conversation that the agent replays before its session is bound. */
interface PendingReplay {
  attempt?: number;
  /** The connection that sends the replay; compared by identity. */
  source?: AbortSignal;
  posts: Post[];
}

export class SessionCallbackDispatcher {
  private runBoundary: RunBoundary | undefined;
  private steers: SteerReceiver | undefined;
  private requestsCancelled: RequestsCancelled | undefined;
  /**
   * Keyed by the agent's session id. After a replay has been committed, its entry stays without events until the next
   * replay replaces it.
   */
  private readonly pendingReplays = new Map<string, PendingReplay>();
  private readonly commandBuffer: CommandAdvertisementBuffer;

  constructor(private readonly deps: SessionCallbackDeps) {
    // Create this before registering the listener below, so that commands are posted before replayed subagents.
    this.commandBuffer = new CommandAdvertisementBuffer(deps.registry, (id, commands) =>
      this.routeCommands(id, commands),
    );
    deps.registry.onBinding((id) => this.postReplay(id));
  }

  /** Sets the receiver of unprompted turns. Before this is called, they are ignored. */
  setRunBoundary(boundary: RunBoundary): void {
    this.runBoundary = boundary;
  }

  setSteerReceiver(receiver: SteerReceiver): void {
    this.steers = receiver;
  }

  /** The listener is called when a permission request or a question has ended without an answer. */
  onRequestsCancelled(listener: RequestsCancelled): void {
    this.requestsCancelled = listener;
  }

  /** Creates the callbacks that all agent connections share. */
  createSessionCallbacks(): SessionCallbacks {
    const { registry, pageMessenger, sessionStore } = this.deps;
    return {
      onSessionTitle: (id, title) =>
        this.forSession(id, 'session title', (sessionId) => {
          // A run of a scheduled task keeps its task's name.
          if (sessionStore.findMetaSync(sessionId)?.scheduledRun) return;
          sessionStore
            .acceptTitle(sessionId, title)
            .catch((error: unknown) => log.error({ sessionId }, 'could not store the new title', error));
        }),
      onAvailableCommands: (id, commands) => this.routeCommands(id, commands),
      onConfigOptionUpdate: (id, options, isThinkingSupported) => {
        // For local sessions, `LocalHarness` does this.
        const remote = registry.getRemote(id);
        if (remote) applyConfigOptionUpdate(remote, options);
        this.routeCatalog(id, options, isThinkingSupported);
      },
      onUsageUpdate: (id, usage) =>
        this.forSession(id, 'usage_update', (sessionId) => {
          sessionStore
            .updateUsage(sessionId, usage)
            .catch((error: unknown) => log.error(`usage_update persistence failed (session ${sessionId})`, error));
          pageMessenger.post({ type: 'usageUpdate', sessionId, ...usage });
        }),
      onTodosUpdate: (id, todos) =>
        this.forSession(id, 'todos_update', (sessionId) =>
          pageMessenger.post({ type: 'todosUpdate', sessionId, todos }),
        ),

      onSubagentUpdate: (id, update, source) =>
        this.forSessionOrReplay(id, 'subagent_update', source, (sessionId) =>
          pageMessenger.post({ type: 'subagentUpdate', sessionId, update }),
        ),
      onSubagentNotification: (id, notification, source) =>
        this.forSessionOrReplay(id, 'subagent notification', source, (sessionId) =>
          pageMessenger.post({ type: 'subagentNotification', sessionId, notification: { ...notification } }),
        ),
      onSubagentReplayStarted: (id, attempt, source) => {
        this.pendingReplays.set(id, { attempt, source, posts: [] });
        this.routeReplayPost(id, attempt, source, (sessionId) =>
          pageMessenger.post({ type: 'subagentReplayStarted', sessionId }),
        );
      },
      onSubagentReplayCommitted: (id, { updates, notifications, directedMessages }, attempt, source) =>
        this.routeReplayPost(id, attempt, source, (sessionId) =>
          pageMessenger.post({
            type: 'subagentReplayCommitted',
            sessionId,
            updates,
            notifications: notifications.map((notification) => ({ ...notification })),
            directedMessages: directedMessages.map((identity) => ({ ...identity })),
          }),
        ),
      onSubagentReplayRolledBack: (id, attempt, source) => {
        if (registry.getSessionId(id) !== null) {
          this.routeReplayPost(id, attempt, source, (sessionId) =>
            pageMessenger.post({ type: 'subagentReplayRolledBack', sessionId }),
          );
        } else if (!isStale(this.pendingReplays.get(id), attempt, source)) {
          this.pendingReplays.delete(id);
        }
      },
      onSubagentReplayAbandoned: (id, attempt) => {
        if (this.pendingReplays.get(id)?.attempt === attempt) this.pendingReplays.delete(id);
      },
      onSubagentDisconnected: (id, hostSessionId) => {
        const sessionId = registry.getSessionId(id) ?? hostSessionId;
        if (sessionId === undefined) dropped('subagent disconnect', id);
        else pageMessenger.post({ type: 'subagentDisconnected', sessionId });
      },

      onElicitation: (requestId, id, params) => this.askUser(requestId, id, params),
      onElicitationCancelled: (id, requestId, subagentSessionId) =>
        this.forChildOrSession(id, 'elicitation_cancelled', subagentSessionId, (sessionId) => {
          pageMessenger.post({ type: 'elicitationCancelled', sessionId, subagentSessionId, requestId });
          this.requestsCancelled?.(sessionId);
        }),
      onPermissionRequestsCancelled: (id, toolCallIds, subagentSessionId) =>
        this.forChildOrSession(id, 'approval_cancelled', subagentSessionId, (sessionId) => {
          pageMessenger.post({ type: 'approvalCancelled', sessionId, toolCallIds, subagentSessionId });
          this.requestsCancelled?.(sessionId);
        }),

      isWaitingSteer: (id, text) => {
        const sessionId = registry.getSessionId(id);
        return sessionId !== null && this.steers?.has(sessionId, text) === true;
      },
      onExtNotification: (_id, method, params) => this.takeNotification(method, params),
      onCliStatus: (status) => pageMessenger.post(status),
    };
  }

  // ---- Finding the session

  private forSession(acpSessionId: string, what: string, act: Post): void {
    const sessionId = this.deps.registry.getSessionId(acpSessionId);
    if (sessionId === null) dropped(what, acpSessionId);
    else act(sessionId);
  }

  private forSessionOrReplay(acpSessionId: string, what: string, source: AbortSignal | undefined, post: Post): void {
    const isBound = this.deps.registry.getSessionId(acpSessionId) !== null;
    if (!isBound && this.pendingReplays.has(acpSessionId)) this.routeReplayPost(acpSessionId, undefined, source, post);
    else this.forSession(acpSessionId, what, post);
  }

  /** Only reports about a subagent can be part of a replay. */
  private forChildOrSession(
    acpSessionId: string,
    what: string,
    subagentSessionId: string | undefined,
    post: Post,
  ): void {
    if (subagentSessionId) this.forSessionOrReplay(acpSessionId, what, undefined, post);
    else this.forSession(acpSessionId, what, post);
  }

  // ---- Replays

  private routeReplayPost(
    acpSessionId: string,
    attempt: number | undefined,
    source: AbortSignal | undefined,
    post: Post,
  ): void {
    const pending = this.pendingReplays.get(acpSessionId);
    if (isStale(pending, attempt, source)) return;
    const sessionId = this.deps.registry.getSessionId(acpSessionId);
    if (sessionId !== null) post(sessionId);
    else if (pending) pending.posts.push(post);
    else this.pendingReplays.set(acpSessionId, { attempt, source, posts: [post] });
  }

  private postReplay(acpSessionId: string): void {
    const sessionId = this.deps.registry.getSessionId(acpSessionId);
    if (sessionId === null) return;
    for (const post of this.pendingReplays.get(acpSessionId)?.posts.splice(0) ?? []) post(sessionId);
  }

  // ---- Reports that need a decision

  private routeCommands(acpSessionId: string, commands: AvailableCommand[]): void {
    const { registry, pageMessenger } = this.deps;
    const cwd = registry.getDiscoveryCwd(acpSessionId);
    const sessionId = registry.getSessionId(acpSessionId);
    if (cwd !== null) pageMessenger.cwdAvailableCommands(cwd, commands);
    else if (sessionId !== null) pageMessenger.post({ type: 'sessionAvailableCommands', sessionId, commands });
    else this.commandBuffer.add(acpSessionId, commands);
  }

  private routeCatalog(acpSessionId: string, options: SessionConfigOption[], modelThinkingSupported = false): void {
    const { registry, pageMessenger } = this.deps;
    const [models, permissionModes] = [readModels(options), readPermissionModes(options)];
    const sessionId = registry.getSessionId(acpSessionId);
    const dropping = (source: string) => `config_option_update from ${source} session ${acpSessionId} — dropping`;
    if (registry.isGlobalCatalogWriter(acpSessionId)) {
      pageMessenger.globalCapabilities(models, permissionModes);
    } else if (registry.isDiscoverySession(acpSessionId)) {
      log.info(`${dropping('non-global discovery')} (home-dir entry owns the catalog)`);
    } else if (sessionId !== null) {
      pageMessenger.post({
        type: 'sessionCapabilities',
        sessionId,
        models,
        permissionModes,
        modelThinkingSupported,
      });
    } else if (registry.isDiscoverySessionInitialized()) {
      log.warn(dropping('unknown non-discovery'));
    } else {
      log.info(`${dropping('unknown')} (discovery session not initialized yet)`);
    }
  }

  private askUser(id: string, acpSessionId: string, question: ElicitationParams): void {
    const { registry, pageMessenger, sessionStatusPolicy } = this.deps;
    const sessionId = registry.getSessionId(acpSessionId);
    pageMessenger.post(describeElicitation(id, sessionId, question));
    if (sessionId !== null) void sessionStatusPolicy.promptArrived(sessionId);
  }

  /** These notifications contain their session's id. Those that can't be parsed are dropped. */
  private takeNotification(method: string, received: JsonRecord): void {
    if (method === EXT_NOTIFICATION_TYPE) log.debug(`dropping pi_notify: ${String(received.method)}`);
    const notification = readVendorNotification(method, received);
    if (!notification) return;
    const { pageMessenger, sessionStatusPolicy } = this.deps;
    const acpSessionId = notification.params.sessionId;
    this.forSession(acpSessionId, method.replace(/^.*\//, ''), (sessionId) => {
      switch (notification.method) {
        case EXT_QUEUE_DROPPED_NOTIFICATION: {
          const { steering, followUp, reason } = notification.params;
          const counts = `steering=${steering.length} followUp=${followUp.length}`;
          log.info(`queue_dropped (session ${sessionId}): ${counts} reason=${reason}`);
          this.steers?.dropped(sessionId, steering);
          return;
        }
        case EXT_AGENT_ACTIVITY_NOTIFICATION: {
          const { sessionId: _acpSessionId, ...activity } = notification.params;
          const { kind, reason } = activity;
          if (kind === 'compaction_start') void sessionStatusPolicy.compactionStarted(sessionId, reason);
          if (kind === 'compaction_end') void sessionStatusPolicy.compactionEnded(sessionId);
          pageMessenger.post({ type: 'agentActivity', sessionId, event: activity });
          return;
        }
        case EXT_ROUTED_MODEL_NOTIFICATION:
          pageMessenger.post({ type: 'routedModel', ...notification.params, sessionId });
          return;
        case EXT_BACKGROUND_RUN_START_NOTIFICATION:
          this.runBoundary?.onRunStart(sessionId, acpSessionId, notification.params.reason);
          return;
        case EXT_BACKGROUND_RUN_END_NOTIFICATION:
          this.runBoundary?.onRunEnd(sessionId, notification.params.stopReason);
      }
    });
  }
}

/** Whether an event belongs to an earlier replay than the expected one, or to another connection's replay. */
function isStale(
  pending: PendingReplay | undefined,
  attempt: number | undefined,
  source: AbortSignal | undefined,
): boolean {
  if (!pending) return false;
  const otherAttempt = attempt !== undefined && attempt !== pending.attempt;
  const otherSource = source !== undefined && pending.source !== undefined && source !== pending.source;
  return otherAttempt || otherSource;
}

/** Mostly happens when a report arrives after its session was closed. */
function dropped(what: string, acpSessionId: string): void {
  log.info(`${what} for unknown ACP session ${acpSessionId} — dropping`);
}
