// The options that the agent offers for a session: models, permission modes and slash commands.

export type ThinkingAvailability = 'multiple' | 'fixed' | 'provider-controlled' | 'unsupported' | 'routed';

/** Thinking levels of one model, from `_meta.vexel.thinking` of the model's option. */
export type ModelThinking = {
  availability: ThinkingAvailability;
  levels: string[];
  currentValue?: string;
  /** Marks the automatic model router. */
  virtual?: 'auto';
};

export interface ModelInfo {
  modelId: string;
  name: string;
  description?: string;
  thinking?: ModelThinking;
}

export interface PermissionModeInfo {
  id: string;
  name: string;
  description?: string;
}

export interface AvailableCommand {
  name: string;
  description: string;
  [field: string]: unknown;
}
