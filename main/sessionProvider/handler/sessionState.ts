// The tracked state of a bound session: built from the harness's answers, and how a session is opened there.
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

/** Takes over the harness's answer to a changed option. */
export function applyConfigOptionResponse(
  state: SessionState,
  response: { configOptions: SessionConfigOption[] },
  option: ConfigOptionChange,
): void {
  // An answer without a list takes none away: a later refusal would pass for a missing option.
  if (response.configOptions.length > 0) state.configOptions = response.configOptions;
  noteOptionValue(state, option.configId, String(option.value));
}

/** Null for a value that is not known. */
export function noteOptionValue(state: SessionState, configId: string, value: string | null): void {
  if (configId === MODEL_OPTION_ID) state.modelId = value;
  if (configId === PERMISSION_MODE_OPTION_ID) state.permissionMode = value;
}

/**
 * Takes over options that the harness changed by itself, so that the mode on the screen is set again with the next
 * prompt. Its model stays: a change by the agent comes as a tool call, which the conversation keeps.
 */
export function applyConfigOptionUpdate(state: SessionState, configOptions: SessionConfigOption[]): void {
  if (configOptions.length > 0) state.configOptions = configOptions;
  state.availableModels = readModels(configOptions) ?? state.availableModels;
  state.permissionMode = readCurrentPermissionMode(configOptions) ?? state.permissionMode;
}

export interface OpenSessionRequest extends OpenSessionOptions {
  cwd: string;
  /** The application's own id; absent for a discovery session. */
  sessionId?: string;
  /** The conversation to load. */
  acpSessionId?: string;
  /** Reserved with the provider when a conversation is loaded. */
  replayAttempt?: number;
}

/** Loads the conversation, or starts a new one where there is none or the harness cannot load it. */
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
      // It did not refuse the conversation but went away or wants a sign-in: the next try can still load it.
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
  /** Only when the catalogue could not be had. */
  error?: Error;
}

/** What the harness offers in a folder, read from the folder's discovery session. Never fails. */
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
