// What the page keeps in the UI-state file: a handful of keys, each with a default, so that reading never fails.
import { z } from 'zod';
import { usableItems } from '../utils/tolerant';

export const workPanelTabInstanceSchema = z.object({
  id: z.string(),
  kind: z.enum(['browser', 'terminal', 'remote-terminal', 'file', 'changes', 'subagent']),
  /** Browser tabs: the page's address. */
  url: z.string().optional(),
  /** File tabs: the path below the workspace. */
  path: z.string().optional(),
  /** Browser tabs that preview an HTML file: the file that opened the tab. It stays when the user navigates. */
  sourcePath: z.string().optional(),
  subagentId: z.string().optional(),
  /** The label at the moment the tab was opened. */
  subagentTitle: z.string().optional(),
  /** The subagent's transcript; the main process checks the path again on every read. */
  sessionFile: z.string().optional(),
});

export const workPanelSessionTabsSchema = z.object({
  /** A tab that this version cannot read may come from a newer one; it leaves the others alone. */
  instances: usableItems(workPanelTabInstanceSchema),
  /** Empty for none. */
  activeTabId: z.string(),
  /** The surface's default tabs were added once; older records don't say. */
  seeded: z.boolean().optional(),
  /** The files drawer is docked. */
  filesPinned: z.boolean().optional(),
  collapsed: z.boolean().optional(),
});

const tabsBySessionSchema = z.record(z.string(), workPanelSessionTabsSchema);

/** By mode, colon and section key ("code:project-…"). */
const sidebarSchema = z.object({ collapsedSections: z.record(z.string(), z.boolean()) });
export type SidebarUiState = z.infer<typeof sidebarSchema>;

/** Each key's value, without its default: what a single written value is checked against. */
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

/** A missing or broken value reads as its default, an unknown key is dropped. */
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

/** Checks one value that the page wants to store; throws the schema's error when it is not valid. */
export const parseUiStateValue = <K extends UiStateKey>(key: K, value: unknown): UiState[K] =>
  VALUE_SCHEMAS[key].parse(value) as UiState[K];

/** The page writes one section at a time, so the others stay. */
export const mergeSidebarUiState = (stored: SidebarUiState, written: SidebarUiState): SidebarUiState => ({
  collapsedSections: { ...stored.collapsedSections, ...written.collapsedSections },
});
