// What the handler families get: every service of the main process under one name each.
import type { Emit } from '@/bridge/events';
import type { HarnessMcpConfigService } from '@/main/connectors/mcpConfig/configService';
import type { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import type { ConfigManager } from '@/main/core/config/configManager';
import type { PlatformHost } from '@/main/core/platformHost';
import type { UiStateStore } from '@/main/core/uiStateStore';
import type { AppearanceTracker } from '@/main/core/window/appearanceTracker';
import type { MessageSender } from '@/main/messageSender/messageSender';
import type { CapabilityReader } from '@/main/messageSender/messagingServices';
import type { makeCommandDiscoveryPrewarm } from '@/main/orchestration/commandDiscovery';
import type { SessionCwdResolver } from '@/main/orchestration/sessionCwd';
import type { SessionManager } from '@/main/orchestration/sessionManager';
import type { SessionStatusPolicy } from '@/main/orchestration/sessionStatusPolicy';
import type { SessionSwitchService } from '@/main/orchestration/sessionSwitch';
import type { AccountService } from '@/main/remote/api/accountService';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { ProjectStore } from '@/main/sessions/projectStore';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { FileService } from '@/main/workspace/fileService';
import type { GitService } from '@/main/workspace/git/gitService';
import type { SearchService } from '@/main/workspace/searchService';
import type { FileWatcher } from '@/main/workspace/watch/fileWatcher';
import type { RepoStateWatcher } from '@/main/workspace/watch/repoStateWatcher';
import type { WorktreeService } from '@/main/workspace/worktrees/worktreeService';
import type { Channels, Clipboard } from '@/shell/contract';

export interface IpcServices {
  channels: Channels;
  clipboard: Pick<Clipboard, 'writeImage'>;
  emit: Emit;
  host: PlatformHost;
  configManager: ConfigManager;
  uiStateStore: UiStateStore;
  attachmentBlobStore: AttachmentBlobStore;
  appearanceTracker: AppearanceTracker;
  acpHandler: AcpHandler;
  account: AccountService;
  harnessMcpConfigService: HarnessMcpConfigService;
  messageSender: MessageSender;
  sessionManager: SessionManager;
  sessionStore: SessionStore;
  sessionSwitch: SessionSwitchService;
  sessionStatusPolicy: SessionStatusPolicy;
  sessionCwdResolver: SessionCwdResolver;
  projectStore: ProjectStore;
  searchService: SearchService;
  gitService: GitService;
  worktreeService: WorktreeService;
  fileService: FileService;
  fileWatcher: FileWatcher;
  repoStateWatcher: RepoStateWatcher;
  capabilityReader: CapabilityReader;
  prewarmCommandDiscovery: ReturnType<typeof makeCommandDiscoveryPrewarm>;
  /** The working directory of a request that names none: the user's home. */
  getDefaultCwd(): string;
}
