// The modes that have a view, in the order of their tabs.
import type { AppMode } from '@/shared/types/session';

export const MODE_LABEL: Record<AppMode, string> = { chat: 'Chat', design: 'Design', code: 'Code' };

export const VISIBLE_APP_MODES: readonly AppMode[] = ['chat', 'code'];
