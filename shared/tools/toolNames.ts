// The known tool names with their labels. Every tool call is mapped to one of them.

export interface ToolVerbs {
  label: string;
  running: string;
  done: string;
}

const verbs = (label: string, running = label, done = label): ToolVerbs => ({ label, running, done });

/** Built-in tools that the agent never reports with the kind "other". */
const VERBS_WITH_KIND = {
  read: verbs('Read', 'Reading', 'Read'),
  edit: verbs('Edit', 'Editing', 'Edited'),
  write: verbs('Write', 'Writing', 'Wrote'),
  move: verbs('Move', 'Moving', 'Moved'),
  delete: verbs('Delete', 'Deleting', 'Deleted'),
  execute: verbs('Run command', 'Running command', 'Ran command'),
  bash: verbs('Run command', 'Running command', 'Ran command'),
  ls: verbs('List', 'Listing', 'Listed'),
  find: verbs('Find', 'Finding', 'Found'),
  search: verbs('Search', 'Searching', 'Searched'),
  think: verbs('Think', 'Thinking', 'Thought'),
  fetch: verbs('Fetch', 'Fetching', 'Fetched'),
  web_fetch: verbs('Fetch', 'Fetching', 'Fetched'),
  web_search: verbs('Search the web', 'Searching the web', 'Searched the web'),
  grep: verbs('Search', 'Searching', 'Searched'),
} as const satisfies Record<string, ToolVerbs>;

/**
 * Every known tool name with its labels: in general, while the tool is running, and afterwards. The titles of todo
 * tools are derived from their arguments instead.
 */
export const TOOL_VERBS = {
  ...VERBS_WITH_KIND,
  create_todos: verbs('Create TODOs'),
  update_todos: verbs('Update TODOs'),
  add_todo: verbs('Add TODO'),
  mark_todo: verbs('Mark TODO'),
  clear_todos: verbs('Clear TODOs'),
  confirm_todos: verbs('Confirm TODOs'),
  lsp_hover: verbs('LSP hover'),
  lsp_definition: verbs('LSP definition'),
  lsp_diagnostics: verbs('LSP diagnostics'),
  lsp_references: verbs('LSP references'),
  lsp_rename: verbs('LSP rename', 'LSP renaming', 'LSP renamed'),
  questionnaire: verbs('Questionnaire'),
  ask_user: verbs('Questionnaire'),
  set_phase: verbs('Set phase', 'Setting phase', 'Set phase'),
  set_model: verbs('Set model', 'Setting model', 'Set model'),
  switch_mode: verbs('Set mode', 'Setting mode', 'Set mode'),
  mcp: verbs('MCP'),
  subagent: verbs('Subagent'),
  steer_subagent: verbs('Steer subagent', 'Steering subagent', 'Steered subagent'),
  resume_subagent: verbs('Resume subagent', 'Resuming subagent', 'Resumed subagent'),
  get_subagent_result: verbs('Get subagent result', 'Getting subagent result', 'Got subagent result'),
  bash_control: verbs('Wait for background process', 'Waiting for background process', 'Waited for background process'),
  other: verbs('Tool'),
} as const satisfies Record<string, ToolVerbs>;

export type ToolName = keyof typeof TOOL_VERBS;

export const TOOL_LABELS = Object.fromEntries(
  Object.entries(TOOL_VERBS).map(([name, { label }]) => [name, label]),
) as Record<ToolName, string>;

export const isToolName = (value: unknown): value is ToolName =>
  typeof value === 'string' && Object.hasOwn(TOOL_VERBS, value);

/** Maps a tool name or title from the agent to a known name, or to "other". */
export function resolveToolName(rawName: string | null | undefined): ToolName {
  if (rawName === 'Agent') return 'subagent';
  return isToolName(rawName) ? rawName : 'other';
}

/**
 * Determines the known name of a call. Uses the tool's own name if there is one, then its kind unless that is "other",
 * then its title.
 */
export function toolNameOf({ name, kind, title }: { name?: unknown; kind?: unknown; title?: unknown }): ToolName {
  const rawName = name ?? (kind && kind !== 'other' ? kind : undefined) ?? title;
  return resolveToolName(typeof rawName === 'string' ? rawName : undefined);
}

/** Whether the agent is choosing its own model. The session's settings show that, so the conversation doesn't. */
export const isModelChoice = (name: string, args: { model?: unknown }): args is { model: string } =>
  name === 'set_model' && typeof args.model === 'string';

const isUnlisted = (name: unknown): name is string =>
  typeof name === 'string' && name.trim() !== '' && name !== 'other' && resolveToolName(name) === 'other';

/** Ignores the case and extra spaces, which are hard to see. */
function looksBuiltIn(name: string): boolean {
  const seen = name.trim().replace(/\s+/g, ' ').toLowerCase();
  return Object.entries(VERBS_WITH_KIND).some(([known, { label }]) => seen === known || seen === label.toLowerCase());
}

/**
 * The tool name in permission requests. Tools of MCP servers are not in the table and keep their own names, because a
 * kind such as "other" doesn't show whether a tool reads or deletes. If such a name looks like a built-in tool, "(MCP)"
 * is added. The agent doesn't report the server, except as a part of the name.
 */
export function permissionToolName({ name, kind, title }: { name?: unknown; kind?: unknown; title?: unknown }): string {
  const ownName = String(name ?? title);
  if ((kind === 'other' || isUnlisted(name)) && looksBuiltIn(ownName)) return `${ownName} (MCP)`;
  if (isUnlisted(name)) return name;
  const known = toolNameOf({ kind, title });
  return known === 'other' && isUnlisted(title) ? title : known;
}

/** What the card of a call says instead of "Tool". Undefined if the tool is in the table. */
export const ownToolName = (name: unknown): string | undefined =>
  isUnlisted(name) ? permissionToolName({ name }) : undefined;

export const TODO_TOOLS = [
  'create_todos',
  'update_todos',
  'add_todo',
  'mark_todo',
  'clear_todos',
  'confirm_todos',
] as const;
export type TodoToolName = (typeof TODO_TOOLS)[number];
export const isTodoToolName = (name: unknown): name is TodoToolName =>
  (TODO_TOOLS as readonly unknown[]).includes(name);

export const TODO_STATUSES = ['pending', 'in_progress', 'completed', 'blocked'] as const;
export type TodoStatus = (typeof TODO_STATUSES)[number];
export const isTodoStatus = (value: unknown): value is TodoStatus =>
  (TODO_STATUSES as readonly unknown[]).includes(value);
