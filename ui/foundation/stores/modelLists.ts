// Prepares the agent's models and permission modes for the pickers.
import { AUTO_MODEL_REF } from '@/shared/constants/models';
import type { ModelInfo, PermissionModeInfo } from '@/shared/types/capabilities';

export interface EffectiveModels {
  /** For code and design sessions: all advertised models, with the automatic router first. */
  codeModels: ModelInfo[];
  /** For chats, which never use the router. */
  chatModels: ModelInfo[];
}

export const isAutoRouter = ({ modelId, thinking }: ModelInfo): boolean =>
  thinking ? thinking.virtual === 'auto' : modelId === AUTO_MODEL_REF;

/** Whether the user can choose between several thinking levels. */
export const hasThinkingChoice = ({ thinking }: ModelInfo): boolean =>
  thinking?.availability === 'multiple' && thinking.levels.length > 1;

/** For example, "Auto (best model per task)" becomes "Auto". */
export const labelBeforeParen = (name: string): string => {
  const label = name.split('(', 1)[0]!.trim();
  return label || name;
};

function pinAutoFirst(models: ModelInfo[]): ModelInfo[] {
  const auto = models.find(isAutoRouter);
  if (!auto) return models;
  return [{ ...auto, name: labelBeforeParen(auto.name) }, ...models.filter((model) => model !== auto)];
}

export function computeEffectiveModels(advertised: ModelInfo[] | undefined): EffectiveModels {
  const codeModels = pinAutoFirst(advertised ?? []);
  return { codeModels, chatModels: codeModels.filter((model) => !isAutoRouter(model)) };
}

export const computeEffectivePermissionModes = (advertised: PermissionModeInfo[] | undefined): PermissionModeInfo[] =>
  advertised ?? [];
