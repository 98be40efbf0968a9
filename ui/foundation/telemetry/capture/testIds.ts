// Marks of the page's own parts by which events tell where something happened.
import type { SessionScope } from '@/shared/types/session';

export const SIDEBAR_TESTID = 'session-sidebar';
export const MODE_TABLIST_TESTID = 'mode-tablist';
export const modeTabTestId = (mode: SessionScope): string => `mode-tab-${mode}`;
