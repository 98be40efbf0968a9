// Changes a bound session's options in the harness (model, permission mode, how much the model thinks) and keeps its
// state in step. An answer about thinking counts only when no newer request was made for the session.
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import { isModelThinkingSupported } from '@/shared/acp/capabilities';
import { MODEL_OPTION_ID, readCurrentModel, readModels } from '@/shared/acp/configOptions';
import type {
  ConfigOptionChange,
  ModelThinkingResult,
  SessionCallbacks,
  SessionProvider,
  SessionState,
} from '../types';
import type { SessionBindings } from './sessionBindings';
import { applyConfigOptionResponse } from './sessionState';

const log = createLogger('acpHandler');

export class SessionOptions {
  /** The number of each session's newest request. */
  private readonly modelThinkingGenerations = new Map<string, number>();

  constructor(
    private readonly bindings: SessionBindings,
    private readonly onConfigOptionUpdate: SessionCallbacks['onConfigOptionUpdate'],
  ) {}

  async setModel(acpSessionId: string, modelId: string): Promise<boolean> {
    const state = this.bindings.getSessionState(acpSessionId);
    if (!state || state.modelId === modelId) return false;
    return this.set(acpSessionId, { configId: MODEL_OPTION_ID, value: modelId });
  }

  async set(acpSessionId: string, option: ConfigOptionChange): Promise<boolean> {
    const state = this.bindings.getSessionState(acpSessionId);
    if (!state) {
      log.warn({ acpSessionId }, 'setSessionConfigOption: session not found or closed');
      return false;
    }
    const provider = this.bindings.sessionProvider(acpSessionId);
    if (!provider) return false;
    this.nextGeneration(acpSessionId);
    const response = await provider.setSessionConfigOption({ sessionId: acpSessionId, ...option });
    if (!response) return false;
    applyConfigOptionResponse(state, response, option);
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
