// Builds and updates the state of a bound session from the agent's responses, and opens sessions in the agent.
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { unansweredLevel } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import {
  MODEL_OPTION_ID,
  PERMISSION_MODE_OPTION_ID,
  readCurrentModel,
  readCurrentPermissionMode,
  readModels,
  readPermissionModes,
} from '@/shared/acp/configOptions';
import type { ModelInfo, PermissionModeInfo } from '@/shared/types/capabilities';
import { isAuthRequiredError } from '../turnErrors';
import type { ConfigOptionChange, LocalSessionProvider, OpenSessionOptions, SessionState } from '../types';

const factoryLog = createLogger('acpHandler.sessionFactory');
const capabilitiesLog = createLogger('acpHandler.capabilities');

export function buildSessionState(
  acpSessionId: string,
  response: { configOptions?: SessionConfigOption[] | null },
  cwd: string,
  id: string | null = null,
): SessionState {
  const configOptions = response.configOptions ?? [];
  return {
    acpSessionId,
    permissionMode: readCurrentPermissionMode(configOptions),
    modelId: readCurrentModel(configOptions),
    availableModels: readModels(configOptions) ?? [],
    configOptions,
    id,
    cwd,
  };
}

/** Applies the agent's response to a changed option. */
export function applyConfigOptionResponse(
  state: SessionState,
  response: { configOptions: SessionConfigOption[] },
  option: ConfigOptionChange,
): void {
  // Ignore an empty list. Otherwise a later refusal would look like a missing option.
  if (response.configOptions.length > 0) state.configOptions = response.configOptions;
  noteOptionValue(state, option.configId, String(option.value));
}

/** The value is null if it isn't known. */
export function noteOptionValue(state: SessionState, configId: string, value: string | null): void {
  if (configId === MODEL_OPTION_ID) state.modelId = value;
  if (configId === PERMISSION_MODE_OPTION_ID) state.permissionMode = value;
}

/**
 * Applies options that the agent changed by itself. The permission mode is updated, so that the next prompt sets the
 * user's choice again. The current model isn't, because the agent reports a change of model as a tool call.
 */
export function applyConfigOptionUpdate(state: SessionState, configOptions: SessionConfigOption[]): void {
  if (configOptions.length > 0) state.configOptions = configOptions;
  state.availableModels = readModels(configOptions) ?? state.availableModels;
  state.permissionMode = readCurrentPermissionMode(configOptions) ?? state.permissionMode;
}

export interface OpenSessionRequest extends OpenSessionOptions {
  cwd: string;
  /** The application's session id; absent for a discovery session. */
  sessionId?: string;
  /** The conversation to load. */
  acpSessionId?: string;
  /** Reserved with the provider before a conversation is loaded. */
  replayAttempt?: number;
}

/** Loads the conversation. Starts a new one if there is none or the agent can't load it. */
export async function createOrLoadSession(
  provider: LocalSessionProvider,
  request: OpenSessionRequest,
): Promise<SessionState> {
  const { cwd, sessionId = null, acpSessionId, replayAttempt, appendSystemPrompt, mcpServers } = request;
  const options = { appendSystemPrompt, mcpServers };
  let startedAt = performance.now();
  const elapsed = () => `${Math.round(performance.now() - startedAt)}ms (MCP init may still be running in CLI)`;
  if (acpSessionId) {
    try {
      const response = await provider.loadSession(acpSessionId, cwd, options, replayAttempt);
      factoryLog.info({ acpSessionId }, `[mcp-diag] loadSession completed in ${elapsed()}`);
      return buildSessionState(acpSessionId, response, cwd, sessionId);
    } catch (error) {
      // The agent exited or requires a sign-in, but didn't refuse the conversation: the next attempt may load it.
      if (!provider.isRunning || isAuthRequiredError(error)) throw error;
      factoryLog.error('loadSession failed, falling back to newSession()', error);
    }
  }
  startedAt = performance.now();
  const response = await provider.newSession(cwd, options);
  factoryLog.info({ acpSessionId: response.sessionId }, `[mcp-diag] newSession completed in ${elapsed()}`);
  return buildSessionState(response.sessionId, response, cwd, sessionId);
}

export interface ProviderCapabilities {
  models?: ModelInfo[];
  permissionModes?: PermissionModeInfo[];
  /** Set only if the options could not be read. */
  error?: Error;
}

/** Reads the agent's models and permission modes in a folder from the folder's discovery session. Never rejects. */
export async function resolveProviderCapabilities(
  ensureDiscoverySession: (cwd: string) => Promise<SessionState | null>,
  cwd: string,
): Promise<ProviderCapabilities> {
  try {
    const state = await ensureDiscoverySession(cwd);
    if (!state) throw new Error('discovery session unavailable');
    return {
      models: readModels(state.configOptions) ?? (state.availableModels.length > 0 ? state.availableModels : undefined),
      permissionModes: readPermissionModes(state.configOptions),
    };
  } catch (error) {
    capabilitiesLog[unansweredLevel(error)]('[acpHandler] unable to fetch provider capabilities', error);
    return { error: error instanceof Error ? error : new Error(String(error)) };
  }
}
