// Builds the change that is saved when the server form is submitted. Secrets are sent as patches beside the entry,
// never in it. If an update omits a key that the form controls, the key is removed from the file.
import type {
  HarnessMcpChange,
  HarnessMcpRedactedEntry,
  HarnessMcpRedactedSecret,
  HarnessMcpServerView,
} from '@/shared/mcp/config';
import type { HarnessMcpServer } from '@/shared/mcp/servers';
import type { BaseFormState, McpServerFormState, SecretEntryRow, StdioFormState, UrlFormState } from './formState';

type ChangeContent = Omit<Extract<HarnessMcpChange, { server: unknown }>, 'op' | 'id'>;

/** Returns the trimmed text under its key, or an empty object if the text is blank. */
export const whenFilled = (key: string, text: string): Record<string, string> =>
  text.trim() ? { [key]: text.trim() } : {};

const resolveDirectTools = ({ directToolsMode, directToolsList }: BaseFormState): HarnessMcpServer['directTools'] =>
  ({ none: undefined, 'explicit-false': false, 'empty-list': [], all: true, selected: directToolsList })[
    directToolsMode
  ];

function buildCommonExtras(state: BaseFormState): HarnessMcpServer {
  const directTools = resolveDirectTools(state);
  return {
    ...(state.lifecycle && { lifecycle: state.lifecycle }),
    ...(directTools !== undefined && { directTools }),
    ...(state.idleTimeout.trim() && { idleTimeout: Number(state.idleTimeout) }),
    ...(state.exposeResourcesExplicit && { exposeResources: state.exposeResources }),
    ...(state.excludeTools.length > 0 && { excludeTools: state.excludeTools }),
    ...(state.debugExplicit && { debug: state.debug }),
  };
}

const secretPatch = (hasStoredValue: boolean, clear: boolean, typed = ''): HarnessMcpRedactedSecret => ({
  hasStoredValue,
  ...(clear && { clear }),
  ...(typed.trim() && { replacement: typed }),
});

function buildEntryPatches(rows: SecretEntryRow[], saved: HarnessMcpRedactedEntry[] = []): HarnessMcpRedactedEntry[] {
  const savedNames = saved.map(({ name }) => name);
  const patches = rows.map(({ name, value, hasStoredValue, clear }) => ({
    // Don't trim a saved name, because that would rename the entry and delete its value.
    name: savedNames.includes(name) ? name : name.trim(),
    ...secretPatch(hasStoredValue, clear, value),
  }));
  const removed = savedNames.filter((name) => !patches.some((patch) => patch.name === name));
  return [...patches, ...removed.map((name) => ({ name, ...secretPatch(true, true) }))];
}

function buildStdioChange(state: StdioFormState, saved: HarnessMcpServerView | null): ChangeContent {
  const env = buildEntryPatches(state.env, saved?.env);
  return {
    server: {
      command: state.command.trim(),
      ...(state.args.length > 0 && { args: state.args }),
      ...whenFilled('cwd', state.cwd),
      ...buildCommonExtras(state),
    },
    ...(env.length > 0 && { env }),
  };
}

export const buildOauthObject = (state: UrlFormState) => ({
  grantType: state.oauthGrantType,
  ...whenFilled('clientId', state.oauthClientId),
  ...whenFilled('scope', state.oauthScope),
  ...whenFilled('redirectUri', state.oauthRedirectUri),
});

/** Returns the entry's keys for the authentication mode, without any secrets. */
export function applyAuthMode(state: UrlFormState): HarnessMcpServer {
  const carried = state.authMode === state.carriedAuth.mode ? state.carriedAuth.fields : {};
  switch (state.authMode) {
    case 'auto':
      return carried;
    case 'none':
      return { auth: false };
    case 'bearer':
      return { auth: 'bearer', ...carried };
    case 'bearer-env':
      return { auth: 'bearer', ...whenFilled('bearerTokenEnv', state.bearerTokenEnv) };
    case 'oauth':
      return { auth: 'oauth', oauth: buildOauthObject(state) };
  }
}

// A secret that the user cleared is deleted even if another mode was chosen afterwards.

function buildBearerTokenPatch(state: UrlFormState, saved: HarnessMcpServerView | null) {
  if (state.authMode === 'bearer') {
    return secretPatch(state.bearerTokenStored, state.bearerTokenClear, state.bearerToken);
  }
  const replacedByVariable = state.authMode === 'bearer-env' && saved?.bearerToken?.hasStoredValue;
  return replacedByVariable || state.bearerTokenClear ? secretPatch(true, true) : undefined;
}

function buildOauthSecretPatch(state: UrlFormState) {
  if (state.authMode === 'oauth') {
    return secretPatch(state.oauthClientSecretStored, state.oauthClientSecretClear, state.oauthClientSecret);
  }
  return state.oauthClientSecretClear ? secretPatch(true, true) : undefined;
}

function buildUrlChange(state: UrlFormState, saved: HarnessMcpServerView | null): ChangeContent {
  const headers = buildEntryPatches(state.headers, saved?.headers);
  const bearerToken = buildBearerTokenPatch(state, saved);
  const oauthClientSecret = buildOauthSecretPatch(state);
  const oauthStaysOff = state.oauthExplicitFalse && (state.authMode === 'auto' || state.authMode === 'none');
  return {
    server: {
      url: state.url.trim(),
      ...buildCommonExtras(state),
      ...applyAuthMode(state),
      ...(oauthStaysOff && { oauth: false }),
    },
    ...(headers.length > 0 && { headers }),
    ...(bearerToken && { bearerToken }),
    ...(oauthClientSecret && { oauthClientSecret }),
  };
}

/** Expects a valid state. `saved` is the server being edited, or null for a new one. */
export const buildChange = (state: McpServerFormState, saved: HarnessMcpServerView | null): HarnessMcpChange => ({
  op: saved ? 'update' : 'add',
  id: saved ? saved.id : state.id.trim(),
  ...(state.kind === 'stdio' ? buildStdioChange(state, saved) : buildUrlChange(state, saved)),
});
