// The options of the server form's selects. The first option of a fixed list is its default.
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import { HARNESS_MCP_LIFECYCLES, type HarnessMcpLifecycle } from '@/shared/mcp/servers';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { asText } from '@/shared/utils/unknownValues';
import type { RichSelectOption } from '@/ui/foundation/kit/RichSelect';
import type { Choice } from '../../fields';
import type { AuthMode, DirectToolsMode, OAuthGrantType } from './formState';

export type Choices<Value extends string> = readonly [Choice<Value>, ...Choice<Value>[]];

export const AUTH_OPTIONS: Choices<AuthMode> = [
  { id: 'auto', label: 'Auto-detect' },
  { id: 'none', label: 'None' },
  { id: 'bearer', label: 'Bearer token' },
  { id: 'bearer-env', label: 'Bearer token from environment variable' },
  { id: 'oauth', label: 'OAuth 2.1' },
];

export const OAUTH_GRANT_OPTIONS: Choices<OAuthGrantType> = [
  { id: 'authorization_code', label: 'Authorization code' },
  { id: 'client_credentials', label: 'Client credentials' },
];

const LIFECYCLE_LABELS: Record<HarnessMcpLifecycle, string> = {
  lazy: 'Lazy (connect on demand)',
  eager: 'Eager (connect automatically on future agent startups after any required authorization is completed)',
  'keep-alive': 'Keep alive (always connected)',
};

export const LIFECYCLE_OPTIONS: Choices<HarnessMcpLifecycle | ''> = [
  { id: '', label: 'Default (lazy)' },
  ...HARNESS_MCP_LIFECYCLES.map((id) => ({ id, label: LIFECYCLE_LABELS[id] })),
];

export const DIRECT_TOOLS_OPTIONS: Choices<DirectToolsMode> = [
  { id: 'none', label: 'Discover on demand' },
  { id: 'explicit-false', label: 'Never (direct tools off)' },
  { id: 'empty-list', label: 'Expose no tools (empty list)' },
  { id: 'all', label: 'Expose all tools directly' },
  { id: 'selected', label: 'Expose selected tools' },
];

/** A selected tool that the server no longer offers stays in the list, so that the user can remove it. */
export function buildToolOptions(tools: ProbeMcpServerResult['tools'], selected: string[]): RichSelectOption[] {
  const missing = selected.filter((name) => !tools.some((tool) => tool.name === name));
  return [
    ...tools.map(({ name, title, description }) => ({
      id: name,
      label: showInvisibleCharacters(asText(title) || name),
      desc: asText(description),
    })),
    ...missing.map((name) => ({ id: name, label: name, unavailable: true })),
  ];
}
