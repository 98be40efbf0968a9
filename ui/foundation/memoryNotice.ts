// Tells the user once, after a chat turn, that the agent remembers facts about them.
import { toast } from 'sonner';
import { isOrgForcedOn } from '@/shared/acp/resources';
import { MEMORY_RESOURCE_ID } from '@/shared/constants/app';
import type { SessionScope } from '@/shared/types/session';
import { resolveChatDefaults } from './configDefaults';
import { loggableError } from './errorMessage';
import { ipc } from './ipc';
import { useSettingsStore } from './stores/settingsStore';

const NOT_APPLICABLE_COOLDOWN_MS = 60_000;
const NOTICE_READ_TIMEOUT_MS = 10_000;

/** Whether the notice has already been shown, in this page or earlier. */
let settled = false;
let cooldownUntil = 0;
let readGeneration = 0;
let runningCheck: Promise<void> | undefined;

function coolDown(): void {
  cooldownUntil = Date.now() + NOT_APPLICABLE_COOLDOWN_MS;
}

function showNotice(isForced: boolean): void {
  toast('Auto-memory is on', {
    description: isForced
      ? 'Vexel remembers personal facts from your chats. Auto-memory is enabled by your organization.'
      : 'Vexel remembers personal facts from your chats for future conversations. You can turn this off anytime.',
    action: { label: 'Chat settings', onClick: () => useSettingsStore.getState().openSettings('chat') },
    duration: 8000,
    closeButton: true,
    testId: 'memory-notice-toast',
  });
}

async function readAndShow(generation: number): Promise<void> {
  try {
    const [uiState, config] = await Promise.all([ipc.getUiState(), ipc.getConfig()]);
    if (uiState.memoryNoticeShown) {
      settled = true;
      return;
    }
    const { supported, resources } = await ipc.listResources();
    const memory = supported ? resources.find(({ id }) => id === MEMORY_RESOURCE_ID) : undefined;
    const isForced = isOrgForcedOn(memory);
    const isOn = memory?.enabled && (isForced || resolveChatDefaults(config).autoMemory);
    if (!isOn || generation !== readGeneration) return coolDown();
    await ipc.setUiState('memoryNoticeShown', true);
    settled = true;
    showNotice(isForced);
  } catch (error) {
    coolDown();
    console.error('[memoryNotice] failed to resolve notice state:', loggableError(error));
  }
}

async function check(): Promise<void> {
  const generation = ++readGeneration;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timedOut = new Promise((resolve) => (timer = setTimeout(resolve, NOTICE_READ_TIMEOUT_MS))).then(coolDown);
  await Promise.race([readAndShow(generation), timedOut]);
  clearTimeout(timer);
  runningCheck = undefined;
  // Automated runs use this to wait for a check that shows no notice.
  document.body.dataset.memoryNoticeCheck = String(generation);
}

/** Call this after every turn that ended cleanly. It never rejects. */
export async function maybeShowMemoryNotice(scope: SessionScope): Promise<void> {
  if (settled || scope !== 'chat' || Date.now() < cooldownUntil) return;
  await (runningCheck ??= check());
}
