// The available modes, in the order of their tabs.
import type { AppMode } from '@/shared/types/session';
import { isDevBuild } from '@/ui/foundation/devBuild';

export const MODE_LABEL: Record<AppMode, string> = { chat: 'Chat', design: 'Design', code: 'Code' };

export const VISIBLE_APP_MODES: readonly AppMode[] = isDevBuild ? ['chat', 'design', 'code'] : ['chat', 'code'];
