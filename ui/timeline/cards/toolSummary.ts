// The one line that says what a tool call is about: a path, an address, a pattern, a command.
import {
  absoluteFileRefPath,
  extractLineRange,
  extractPath,
  extractStringArg,
  formatFileRef,
  locationPath,
  type FileRef,
} from '@/ui/components/markdown/fileReferences';
import type { LineRange } from '@/ui/foundation/panel/fileRevealStore';
import type { ToolCallState } from '@/ui/foundation/session/types';

const BACKGROUND_WAIT_MAX_SHOWN = 3;

export interface ToolSummary {
  text?: string;
  /** The file that the text names. */
  fileRef?: FileRef;
}

const ADDRESS_KEYS = ['url', 'uri', 'target'];
const QUERY_KEYS = ['pattern', 'query', 'q', 'regex', 'glob', 'search', 'prompt'];
const NAME_KEYS = ['name', 'server', 'tool', 'title', 'description'];
const OTHER_KEYS = ['query', 'pattern', 'command', 'cmd', 'content', 'title', 'description', 'name', 'message'];

const TEXT_KEYS: Readonly<Record<string, readonly string[]>> = {
  fetch: ADDRESS_KEYS,
  web_fetch: ADDRESS_KEYS,
  grep: QUERY_KEYS,
  search: QUERY_KEYS,
  web_search: QUERY_KEYS,
  find: QUERY_KEYS,
  mcp: NAME_KEYS,
  subagent: NAME_KEYS,
};

function waitSummary({ backgroundWaitCommands = [] }: ToolCallState): string | undefined {
  const commands = backgroundWaitCommands.map(({ command }) => command.trim()).filter(Boolean);
  const rest = commands.length - BACKGROUND_WAIT_MAX_SHOWN;
  const shown = commands.slice(0, BACKGROUND_WAIT_MAX_SHOWN).join(' · ');
  return rest > 0 ? `${shown} · +${rest} more` : shown || undefined;
}

export function toolSummary(call: ToolCallState, cwd: string | undefined): ToolSummary {
  const { name, args, locations } = call;
  const path = () => extractPath(args, cwd) ?? locationPath(locations, cwd);

  const fileSummary = (range?: LineRange): ToolSummary => {
    const shown = path();
    if (shown === undefined) return {};
    const full = absoluteFileRefPath(args, locations, cwd);
    return {
      text: formatFileRef(shown, range),
      ...(full !== undefined && { fileRef: { path: full, ...(range && { range }) } }),
    };
  };

  switch (name) {
    case 'bash_control':
      return { text: waitSummary(call) };
    case 'read':
    case 'edit':
    case 'write':
      return fileSummary(extractLineRange(args, locations));
    case 'ls':
    case 'delete':
    case 'move':
      return fileSummary();
  }
  const keys = TEXT_KEYS[name];
  return { text: keys ? (extractStringArg(args, keys) ?? path()) : (path() ?? extractStringArg(args, OTHER_KEYS)) };
}
