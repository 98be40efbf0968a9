// Changes the options of a bound session in the agent (model, permission mode, thinking level) and updates the
// session's state to match. An answer about the thinking level is ignored if a newer request was made for the session.
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { errorMessage, MainError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { withDeadline } from '@/main/core/withDeadline';
import { isModelThinkingSupported } from '@/shared/acp/capabilities';
import {
  MODEL_OPTION_ID,
  offersOption,
  PERMISSION_MODE_OPTION_ID,
  readCurrentModel,
  readCurrentValue,
  readModels,
} from '@/shared/acp/configOptions';
import { isAuthRequiredError } from '../turnErrors';
import type {
  ConfigOptionChange,
  ModelThinkingResult,
  SessionCallbacks,
  SessionProvider,
  SessionState,
} from '../types';
import type { SessionBindings } from './sessionBindings';
import { applyConfigOptionResponse, noteOptionValue } from './sessionState';

const log = createLogger('acpHandler');

/** The session's prompts and all restarts wait for a change, so it needs a timeout. */
export const OPTION_TIMEOUT_MS = 30_000;
const NO_ANSWER = 'it did not respond';
const UNCONFIRMED_MODE =
  'The agent in the remote workspace has not confirmed the new permission mode yet. It may still be using the previous one.';

const OPTION_NAMES: Record<string, string> = {
  [MODEL_OPTION_ID]: 'model',
  [PERMISSION_MODE_OPTION_ID]: 'permission mode',
};

export class OptionRefusedError extends MainError {
  readonly code = 'OPTION_REFUSED';

  constructor({ configId, value }: ConfigOptionChange, cause?: unknown) {
    const reason = cause === undefined ? '' : ` (${errorMessage(cause).replace(/\.$/, '')})`;
    const name = OPTION_NAMES[configId] ?? configId;
    super(`The agent did not accept the ${name} "${String(value)}"${reason}. Try again, or choose another one.`, cause);
  }
}

export class SessionOptions {
  /** The number of each session's latest request. */
  private readonly modelThinkingGenerations = new Map<string, number>();

  constructor(
    private readonly bindings: SessionBindings,
    private readonly onConfigOptionUpdate: SessionCallbacks['onConfigOptionUpdate'],
    private readonly warn: (message: string) => void,
  ) {}

  async setModel(acpSessionId: string, modelId: string): Promise<boolean> {
    const state = this.bindings.getSessionState(acpSessionId);
    if (!state || state.modelId === modelId) return false;
    return this.set(acpSessionId, { configId: MODEL_OPTION_ID, value: modelId });
  }

  /** Returns false if the session isn't bound or lacks the option. Throws if the agent offers it but refuses. */
  async set(acpSessionId: string, option: ConfigOptionChange): Promise<boolean> {
    const state = this.bindings.getSessionState(acpSessionId);
    if (!state) {
      log.warn({ acpSessionId }, 'setSessionConfigOption: session not found or closed');
      return false;
    }
    const provider = this.bindings.sessionProvider(acpSessionId);
    if (!provider) return false;
    this.nextGeneration(acpSessionId);
    const answer = provider.setSessionConfigOption({ sessionId: acpSessionId, ...option });
    const response = await withDeadline(OPTION_TIMEOUT_MS, answer, NO_ANSWER).catch((error: unknown) => {
      log.error('setSessionConfigOption failed', error);
      if (errorMessage(error) === NO_ANSWER) {
        // The agent may still have made the change, so the next prompt sets the option again.
        noteOptionValue(state, option.configId, null);
        // On a slow connection, the request or its answer is still on the way.
        if (this.bindings.isRemote(acpSessionId)) {
          if (option.configId === PERMISSION_MODE_OPTION_ID) this.warn(UNCONFIRMED_MODE);
          return undefined;
        }
      }
      if (isAuthRequiredError(error)) throw error;
      if (offersOption(state.configOptions, option.configId)) throw new OptionRefusedError(option, error);
    });
    if (!response) return false;
    // If the response contains another value, the agent refused this one.
    const value = readCurrentValue(response.configOptions, option.configId) ?? option.value;
    applyConfigOptionResponse(state, response, { ...option, value });
    if (value !== option.value) throw new OptionRefusedError(option);
    return true;
  }

  private nextGeneration(acpSessionId: string): number {
    const next = (this.modelThinkingGenerations.get(acpSessionId) ?? 0) + 1;
    this.modelThinkingGenerations.set(acpSessionId, next);
    return next;
  }

  forget(acpSessionId: string): void {
    this.modelThinkingGenerations.delete(acpSessionId);
  }

  readThinking(acpSessionId: string): Promise<boolean> {
    return this.requestThinking(acpSessionId, (provider) => provider.readModelThinking(acpSessionId));
  }

  setThinking(acpSessionId: string, modelId: string, value: string): Promise<boolean> {
    return this.requestThinking(
      acpSessionId,
      (provider) => provider.setModelThinking(acpSessionId, modelId, value),
      (state, options) => {
        state.modelId = readCurrentModel(options) ?? state.modelId;
      },
    );
  }

  private async requestThinking(
    acpSessionId: string,
    ask: (provider: SessionProvider) => Promise<ModelThinkingResult | undefined>,
    applyModel?: (state: SessionState, options: SessionConfigOption[]) => void,
  ): Promise<boolean> {
    const state = this.bindings.getSessionState(acpSessionId);
    const provider = state && this.bindings.sessionProvider(acpSessionId);
    if (!state || !provider) return false;
    const generation = this.nextGeneration(acpSessionId);
    const result = await ask(provider);
    const isCurrent =
      this.modelThinkingGenerations.get(acpSessionId) === generation &&
      this.bindings.getSessionState(acpSessionId) === state;
    if (!result || !isCurrent) return false;
    state.configOptions = result.configOptions;
    state.availableModels = readModels(result.configOptions) ?? state.availableModels;
    applyModel?.(state, result.configOptions);
    this.onConfigOptionUpdate(acpSessionId, result.configOptions, isModelThinkingSupported(provider.agentCapabilities));
    return true;
  }
}
