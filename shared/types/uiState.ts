// What the page stores in the UI-state file. Each key has a default, so reading never fails.
import { z } from 'zod';
import { usableItems } from '../utils/tolerant';

export const workPanelTabInstanceSchema = z.object({
  /** Unique among the session's tabs. */
  id: z.string(),
  kind: z.enum(['browser', 'terminal', 'remote-terminal', 'file', 'changes', 'subagent']),
  /** Browser tabs: the current address. */
  url: z.string().optional(),
  /** File tabs: relative to the session's folder, or absolute outside it. */
  path: z.string().optional(),
  /** Browser tabs that preview an HTML file: the file that the tab was opened for, even after navigating elsewhere. */
  sourcePath: z.string().optional(),
  subagentId: z.string().optional(),
  /** The subagent's title when the tab was opened. */
  subagentTitle: z.string().optional(),
  /** Path of the subagent's transcript. The main process validates it on every read. */
  sessionFile: z.string().optional(),
});

export const workPanelSessionTabsSchema = z.object({
  /** A tab that this version can't read may come from a newer one, so it is dropped without affecting the others. */
  instances: usableItems(workPanelTabInstanceSchema),
  /** Empty if no tab is active. */
  activeTabId: z.string(),
  /** Whether the default tabs have already been added. Missing in older records. */
  seeded: z.boolean().optional(),
  /** Whether the files drawer is docked. */
  filesPinned: z.boolean().optional(),
  collapsed: z.boolean().optional(),
});

const tabsBySessionSchema = z.record(z.string(), workPanelSessionTabsSchema);

/** Keys consist of the mode, a colon and the section's key, such as "code:project-…". */
const sidebarSchema = z.object({ collapsedSections: z.record(z.string(), z.boolean()) });
export type SidebarUiState = z.infer<typeof sidebarSchema>;

/** Schemas without defaults, for validating a single value before it is written. */
export const VALUE_SCHEMAS = {
  agentTabs: tabsBySessionSchema,
  codeAutoModelTooltipDismissed: z.boolean(),
  codeWorkPanelTabs: tabsBySessionSchema,
  chatWorkPanelTabs: tabsBySessionSchema,
  memoryNoticeShown: z.boolean(),
  sidebar: sidebarSchema,
};

export type UiStateKey = keyof typeof VALUE_SCHEMAS;
export const UI_STATE_KEYS = Object.keys(VALUE_SCHEMAS) as UiStateKey[];

/** A missing or invalid value is replaced by its default. Unknown keys are dropped. */
const uiStateRecordSchema = z.object({
  agentTabs: VALUE_SCHEMAS.agentTabs.catch(() => ({})),
  codeAutoModelTooltipDismissed: VALUE_SCHEMAS.codeAutoModelTooltipDismissed.catch(false),
  codeWorkPanelTabs: VALUE_SCHEMAS.codeWorkPanelTabs.catch(() => ({})),
  chatWorkPanelTabs: VALUE_SCHEMAS.chatWorkPanelTabs.catch(() => ({})),
  memoryNoticeShown: VALUE_SCHEMAS.memoryNoticeShown.catch(false),
  sidebar: VALUE_SCHEMAS.sidebar.catch(() => ({ collapsedSections: {} })),
});
export type UiState = z.infer<typeof uiStateRecordSchema>;

export const uiStateSchema = uiStateRecordSchema.catch(() => uiStateRecordSchema.parse({}));

/** Validates a value that the page wants to store. Throws the schema's error if it is invalid. */
export const parseUiStateValue = <K extends UiStateKey>(key: K, value: unknown): UiState[K] =>
  VALUE_SCHEMAS[key].parse(value) as UiState[K];

/** The page writes only the section that changed, so the others must be kept. */
export const mergeSidebarUiState = (stored: SidebarUiState, written: SidebarUiState): SidebarUiState => ({
  collapsedSections: { ...stored.collapsedSections, ...written.collapsedSections },
});
