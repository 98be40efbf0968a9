// Marks by which usage counts tell where something happened, and what is not theirs to tell.
import type { SessionScope } from '@/shared/types/session';

export const SIDEBAR_TESTID = 'session-sidebar';
export const MODE_TABLIST_TESTID = 'mode-tablist';
export const modeTabTestId = (mode: SessionScope): string => `mode-tab-${mode}`;

/**
 * Spread on elements that show what the user or the agent has written, such as titles, messages and paths. Usage counts
 * leave out the text of everything inside them.
 */
export const USER_CONTENT = { 'data-user-content': '' };
export const USER_CONTENT_SELECTOR = '[data-user-content]';
