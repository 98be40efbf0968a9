// Reads and sets how much a session's model thinks. Only the newest request of a session may change its state.
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { readCurrentModel, readModels } from '@/shared/acp/configOptions';
import { isModelThinkingSupported } from '@/shared/acp/capabilities';
import type { SessionBindings } from './sessionBindings';
import type { ModelThinkingResult, SessionProvider, SessionState } from './types';

export class ModelThinking {
  private readonly modelThinkingGenerations = new Map<string, number>();

  constructor(
    private readonly bindings: SessionBindings,
    private readonly onConfigOptionUpdate: (
      acpSessionId: string,
      options: SessionConfigOption[],
      modelThinkingSupported: boolean,
    ) => void,
  ) {}

  /** Also taken by every other change of the session's options: an answer from before it is out of date. */
  nextGeneration(acpSessionId: string): number {
    const next = (this.modelThinkingGenerations.get(acpSessionId) ?? 0) + 1;
    this.modelThinkingGenerations.set(acpSessionId, next);
    return next;
  }

  forget(acpSessionId: string): void {
    this.modelThinkingGenerations.delete(acpSessionId);
  }

  /** The answers tell whether the session's options were replaced. */
  read(acpSessionId: string): Promise<boolean> {
    return this.request(acpSessionId, (provider) => provider.readModelThinking(acpSessionId));
  }

  set(acpSessionId: string, modelId: string, value: string): Promise<boolean> {
    return this.request(
      acpSessionId,
      (provider) => provider.setModelThinking(acpSessionId, modelId, value),
      (state, options) => {
        state.modelId = readCurrentModel(options) ?? state.modelId;
      },
    );
  }

  private async request(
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
      this.modelThinkingGenerations.get(acpSessionId) === generation && this.bindings.getSessionState(acpSessionId) === state;
    if (!result || !isCurrent) return false;
    state.configOptions = result.configOptions;
    state.availableModels = readModels(result.configOptions) ?? state.availableModels;
    applyModel?.(state, result.configOptions);
    this.onConfigOptionUpdate(acpSessionId, result.configOptions, isModelThinkingSupported(provider.agentCapabilities));
    return true;
  }
}
