// Creates all services of the main process, in order, and passes each one the services that it uses. The returned
// object owns them until the application exits.
import { randomUUID } from 'node:crypto';
import os from 'node:os';
import path from 'node:path';
import type { Emit } from '@/bridge/events';
import { initHarnessMcp, registerHarnessMcpFocusListener } from '@/main/connectors/harnessMcp';
import { type TavrinMcpHandle, wireTavrinMcp } from '@/main/connectors/tavrinMcp/tavrinMcp';
import { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { ConfigManager } from '@/main/core/config/configManager';
import { repairInvalidHarnessConfig } from '@/main/core/config/harnessConfigRepair';
import { setSessionTagProvider } from '@/main/core/diagnostics/memory/sessionTags';
import { setDebugLogging } from '@/main/core/logging';
import { makePlatformHost, makePlatformStore, type PlatformHost } from '@/main/core/platformHost';
import { restrictToUser } from '@/main/core/privateFiles';
import { UiStateStore } from '@/main/core/uiStateStore';
import { getCurrentWindow } from '@/main/core/window/mainWindow';
import type { MessageSender } from '@/main/messageSender/messageSender';
import { createCapabilityReader, createMessagingServices } from '@/main/messageSender/messagingServices';
import { makeCommandDiscoveryPrewarm } from '@/main/orchestration/commandDiscovery';
import { provideSystemPrompt } from '@/main/orchestration/systemPrompt';
import { SessionCwdResolver } from '@/main/orchestration/sessionCwd';
import { emitTabStates } from '@/main/orchestration/sessionLists';
import type { SessionManager } from '@/main/orchestration/sessionManager';
import { SessionSwitchService } from '@/main/orchestration/sessionSwitch';
import { wirePtyStatusTracking } from '@/main/orchestration/terminalStatus/terminalStatus';
import { createNorvexApiServices, renewReportedAccount } from '@/main/remote/api/norvexApiServices';
import { makeRemoteWorkspacesSource } from '@/main/remote/workspaces/remoteWorkspacesService';
import { createRemoteSessionServices } from '@/main/remote/remoteSessionServices';
import { ScheduledTaskStore } from '@/main/scheduled/scheduledTaskStore';
import { RemoteAcpProvider } from '@/main/sessionProvider/client/remoteAcpProvider';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import { TerminalManager } from '@/main/sessionProvider/handler/terminalManager';
import { resolveHarnessLaunchTarget } from '@/main/sessionProvider/process/harnessLaunch';
import { ProjectStore } from '@/main/sessions/projectStore';
import { SessionStore } from '@/main/sessions/sessionStore';
import { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { ArtifactService } from '@/main/workspace/artifacts/artifactService';
import { ArtifactWatches } from '@/main/workspace/artifacts/artifactWatches';
import { BrowserViewManager } from '@/main/workspace/browserViews/browserViewManager';
import { FileService } from '@/main/workspace/fileService';
import { GitService } from '@/main/workspace/git/gitService';
import { NotificationWelcome } from '@/main/workspace/notificationWelcome';
import { SearchService } from '@/main/workspace/searchService';
import { FileWatcher } from '@/main/workspace/watch/fileWatcher';
import { RepoStateWatcher } from '@/main/workspace/watch/repoStateWatcher';
import { WorktreeService } from '@/main/workspace/worktrees/worktreeService';
import type { FileAttachment } from '@/shared/types/attachment';
import { localCwd } from '@/shared/utils/sessions';
import type { AppWindow, Shell } from '@/shell/contract';
import { createAcpCore, makeAcpHandler } from './acpCore';
import { wireConnectors } from './connectors';
import { createInteractiveTerminals } from './interactiveTerminals';
import { createNativeNotifications } from './notifications';
import { wireOrgConnectors } from './orgConnectors';
import { wireScheduledRunStack } from './scheduledRuns';
import { wireSkills } from './skills';
import { wireUpdates } from './updates';

export type CompositionRoot = ReturnType<typeof composeApp>;

export interface ComposeOptions {
  shell: Shell;
  emit: Emit;
  /** The folder with the program's own files, e.g. the icons, and the agent of a packaged build. */
  resourcesPath: string;
}

export function composeApp({ shell, emit, resourcesPath }: ComposeOptions) {
  const host = makePlatformHost(makePlatformStore(shell.store), emit, shell, resourcesPath);
  restrictOwnFolders(host);
  const configManager = initConfigManager(host);
  wireDebugLogging(configManager);
  const terminalManager = new TerminalManager();
  wireTerminalSinks(terminalManager, emit);
  const projectStore = new ProjectStore(host.paths.projectsFile(), host.notify.error);
  const sessionStore = new SessionStore(
    host.paths.sessionsDir(),
    projectStore,
    ({ title }) => emit({ type: 'notify', level: 'error', message: unsavedNotice(title) }),
    host.notify.warn,
  );
  const unsentPrompts = new UnsentPrompts(host.paths.unsentPromptsFile(), () => host.notify.error(UNSTORED_NOTICE));
  const resolveSessionRoot = async (sessionId: string) => localCwd(await sessionStore.get(sessionId));
  const norvex = createNorvexApiServices(host, () => acpHandler.signIn.getSsoCredential());
  const iconPath = path.join(resourcesPath, 'icon.png');
  const nativeNotifications = createNativeNotifications({
    shell,
    emit,
    configManager,
    sessionStore,
    iconPath,
  });
  const core = createAcpCore({ host, sessionStore, unsentPrompts, nativeNotifications });
  const { sessionManager, pageMessenger, sessionStatusPolicy, terminalAttention } = core;
  const gitService = new GitService((cwd) => sessionStore.listMeta().some((session) => localCwd(session) === cwd));
  const remoteSessions = createRemoteSessionServices({
    ...norvex,
    sessionStore,
    gitService,
    emit,
    createRemoteAcpProvider: () => new RemoteAcpProvider(core.acpCallbacks),
    onConnected(sessionId) {
      void messageSender.connected(sessionId);
      sessionSwitch.remoteConnected(sessionId);
    },
    onAgentEnded: (sessionId) => acpHandler.remoteAgentEnded(sessionId),
  });
  const harnessMcpConfigService = initHarnessMcp(host);
  const acpHandler: AcpHandler = makeAcpHandler({
    ...core,
    ...norvex,
    remoteSessions,
    configManager,
    terminalManager,
    host,
    emit,
    sessionStore,
    onIdentityChanged: () => {
      renewReportedAccount(norvex.account);
      organization.orgConnectorFlows.abandonSignIns();
      void organization.orgConnectors.followIdentity();
    },
    onReadiness: (ready) => harnessMcpConfigService.followAgent(ready),
  });
  const uiStateStore = new UiStateStore(host.paths.uiStateFile());
  const attachmentBlobStore = new AttachmentBlobStore(host.paths.attachmentsDir());
  const worktreeService = new WorktreeService({ worktreesRoot: host.paths.worktreesDir(), gitService });
  const sessionCwdResolver = new SessionCwdResolver({
    projectStore,
    gitService,
    worktreeService,
    scratchDir: (sessionId) => path.join(host.paths.dataDir(), 'workdirs', sessionId),
    workingSessions: () =>
      sessionStore.listMeta().filter(({ id }) => messageSender.isBusy(id) || terminalAttention.has(id)),
  });
  const messageSender: MessageSender = createMessagingServices({
    ...core,
    sessionStore,
    acpHandler,
    host,
    attachmentBlobStore,
    onTurnSettled: (sessionId, outcome) => scheduledRuns.runTurnSettled(sessionId, outcome),
    mcpServersFor: (session) => tavrinMcp.mcpServersFor(session),
    systemPromptFor: (session) => provideSystemPrompt(host.paths.artifactsDir(), session),
  });
  const scheduledTaskStore = new ScheduledTaskStore(host.paths.scheduledTasksFile(), host.notify.error);
  const scheduledRuns = wireScheduledRunStack({
    scheduledTaskStore,
    sessionStore,
    messageSender,
    configManager,
    emit,
    power: shell.power,
  });
  const capabilityReader = createCapabilityReader(acpHandler);
  const prewarmCommandDiscovery = makeCommandDiscoveryPrewarm({ sessionCwdResolver, acpHandler });
  const sessionSwitch: SessionSwitchService = new SessionSwitchService({
    emit,
    sessionManager,
    sessionStore,
    unsentPrompts,
    messageSender,
    sessionStatusPolicy,
    endCompaction: (sessionId) => acpHandler.endCompaction(sessionId),
    remoteShell: remoteSessions.shell,
    repeatStartProgress: (sessionId) => remoteSessions.start.repeatProgress(sessionId),
    prewarm: prewarmCommandDiscovery,
  });
  // The lists of open sessions show which of them are running.
  const showRunningTurns = () => emitTabStates({ emit, sessionManager, sessionStore, messageSender });
  const keepReturnedSteer = (composer: string, text = '', attachments: FileAttachment[] = []) => {
    if (text) unsentPrompts.putBack({ id: randomUUID(), composer, text, attachments });
  };
  pageMessenger.setEmitter((event) => {
    if (event.type === 'steerQueueDropped')
      keepReturnedSteer(event.sessionId, event.steering.join('\n'), event.attachments);
    if (event.type === 'streamCancelling') keepReturnedSteer(event.sessionId, event.steerPrompt, event.attachments);
    emit(event);
    if (event.type === 'streamStart') showRunningTurns();
    // The turn counts as running until its `send` has returned, which happens before `setImmediate` calls back.
    if (event.type === 'agentDone') setImmediate(showRunningTurns);
    if (event.type === 'agentDone' || event.type === 'error') sessionSwitch.turnEnded(event.sessionId);
  });
  const terminals = createInteractiveTerminals({
    emit,
    sessionStore,
    projectStore,
    uiStateStore,
    remoteShell: remoteSessions.shell,
    getDefaultCwd,
  });
  wirePtyStatusTracking({ ...core, ...terminals, emit, sessionStore });
  const organization = wireOrgConnectors({
    ...norvex,
    app: shell.app,
    host,
    emit,
    acpHandler,
    harnessMcpConfigService,
  });
  const tavrinMcp: TavrinMcpHandle = wireTavrinMcp({
    stores: { scheduledTasks: scheduledTaskStore, projects: projectStore, sessions: sessionStore },
    runService: scheduledRuns.scheduledRunService,
    missedRuns: scheduledRuns.missedRunsTracker,
    emit,
  });
  const artifactService = new ArtifactService(host.paths.artifactsDir());
  const browserViewManager = new BrowserViewManager({ shell, emit, resolveRoot: resolveSessionRoot });
  wireSessionTagProviders(sessionManager, browserViewManager);
  return {
    ...norvex,
    ...terminals,
    ...scheduledRuns,
    ...organization,
    remoteWorkspaces: makeRemoteWorkspacesSource(norvex.norvexApiClient, norvex.account),
    host,
    emit,
    configManager,
    acpHandler,
    terminalManager,
    scheduledTaskStore,
    sessionStore,
    unsentPrompts,
    sessionManager,
    sessionSwitch,
    messageSender,
    pageMessenger,
    nativeNotifications,
    notificationWelcome: new NotificationWelcome(shell.notifications, configManager, iconPath),
    sessionStatusPolicy,
    terminalAttention,
    capabilityReader,
    projectStore,
    uiStateStore,
    sessionCwdResolver,
    prewarmCommandDiscovery,
    attachmentBlobStore,
    harnessMcpConfigService,
    ...wireConnectors({ host, emit, acpHandler, harnessMcpConfigService }),
    tavrinMcp,
    ...wireSkills(host, emit),
    ...wireUpdates({ shell, emit, host, configManager }),
    /** Called for every main window, including the first one. */
    reattachHarnessMcpFocus: (window: AppWindow) =>
      registerHarnessMcpFocusListener(window, harnessMcpConfigService, emit),
    searchService: new SearchService(getDefaultCwd),
    gitService,
    worktreeService,
    fileService: new FileService(),
    remoteWorktreeCleanup: remoteSessions.worktreeCleanup,
    fileWatcher: new FileWatcher(emit, [host.paths.dataDir(), shell.app.getUserDataDir()]),
    repoStateWatcher: new RepoStateWatcher(emit),
    artifactService,
    artifactWatches: new ArtifactWatches(artifactService, emit),
    resolveSessionRoot,
    browserViewManager,
    getDefaultCwd,
  };
}

const getDefaultCwd = (): string => os.homedir();

const unsavedNotice = (title: string): string =>
  `“${title}” could not be saved. Free up disk space before you quit, or its latest changes will be lost.`;

const UNSTORED_NOTICE =
  "What you type can't be saved at the moment. Free up disk space before you quit, or it will be lost.";

/** Restricts the application's folders to the current user, even if nothing is written to them. */
function restrictOwnFolders({ paths }: PlatformHost): void {
  const { dataDir, logsDir, sessionsDir, attachmentsDir, artifactsDir, tavrinSkillsDir } = paths;
  for (const dir of [dataDir, logsDir, sessionsDir, attachmentsDir, artifactsDir, tavrinSkillsDir])
    restrictToUser(dir());
}

/** Adds the session that each window page or browser tab shows to the memory samples. */
function wireSessionTagProviders(
  sessionManager: Pick<SessionManager, 'activeSessionId'>,
  browserViewManager: BrowserViewManager,
): void {
  setSessionTagProvider('main-window', () => {
    const pid = getCurrentWindow()?.page.getPid();
    const session_id = sessionManager.activeSessionId;
    return new Map(pid !== undefined && session_id !== undefined ? [[pid, { session_id }]] : []);
  });
  setSessionTagProvider('browser-views', () => browserViewManager.getSessionTags());
}

/** Sends the output of the agent's own commands to the page, with the session that they belong to. */
function wireTerminalSinks(terminalManager: TerminalManager, emit: Emit): void {
  terminalManager.setSink(({ sessionId, terminalId, chunk }) => {
    if (sessionId !== null) emit({ type: 'terminalOutput', sessionId, terminalId, chunk });
  });
  terminalManager.onExit(({ sessionId, terminalId, exitCode, signal = null }) => {
    if (sessionId !== null) emit({ type: 'terminalExit', sessionId, terminalId, exitCode, signal });
  });
}

function initConfigManager(host: PlatformHost): ConfigManager {
  repairInvalidHarnessConfig(host.paths.harnessConfigDir(), host.paths.cliConfigFile());
  return new ConfigManager(host, resolveHarnessLaunchTarget);
}

/** This is the first access to the configuration, so it also loads the file and migrates it if necessary. */
function wireDebugLogging(configManager: ConfigManager): void {
  setDebugLogging(configManager.getConfig().debug);
  configManager.onConfigChanged(({ debug }) => setDebugLogging(debug));
}
