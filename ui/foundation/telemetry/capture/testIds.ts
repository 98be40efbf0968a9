// Attributes for usage counts: they say where a click happened, and which text must be left out.
import type { SessionScope } from '@/shared/types/session';

export const SIDEBAR_TESTID = 'session-sidebar';
export const MODE_TABLIST_TESTID = 'mode-tablist';
export const modeTabTestId = (mode: SessionScope): string => `mode-tab-${mode}`;

/**
 * Spread this on elements that show text from the user or the agent, such as titles, messages and paths. Usage counts
 * leave out all text inside them.
 */
export const USER_CONTENT = { 'data-user-content': '' };
export const USER_CONTENT_SELECTOR = '[data-user-content]';
