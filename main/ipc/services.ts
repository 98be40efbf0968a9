// What the handler families get: every service of the main process under one name each.
import type { Emit } from '@/bridge/events';
import type { AppearanceTracker } from '@/main/core/appearanceTracker';
import type { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import type { ConfigManager } from '@/main/core/configManager';
import type { PlatformHost } from '@/main/core/platformHost';
import type { UiStateStore } from '@/main/core/uiStateStore';
import type { Channels } from '@/shell/contract';

export interface IpcServices {
  channels: Channels;
  emit: Emit;
  host: PlatformHost;
  configManager: ConfigManager;
  uiStateStore: UiStateStore;
  attachmentBlobStore: AttachmentBlobStore;
  appearanceTracker: AppearanceTracker;
  /** The working directory of a request that names none: the user's home. */
  getDefaultCwd(): string;
}
