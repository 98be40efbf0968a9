// What the pickers offer of the models and permission modes that the agent advertises.
import { AUTO_MODEL_REF } from '@/shared/constants/models';
import type { ModelInfo, PermissionModeInfo } from '@/shared/types/capabilities';

export interface EffectiveModels {
  /** For code and design sessions: as advertised, the automatic router first. */
  codeModels: ModelInfo[];
  /** For chats, which never use the router. */
  chatModels: ModelInfo[];
}

export const isAutoRouter = ({ modelId, thinking }: ModelInfo): boolean =>
  thinking ? thinking.virtual === 'auto' : modelId === AUTO_MODEL_REF;

/** It has several thinking levels to choose from. */
export const hasThinkingChoice = ({ thinking }: ModelInfo): boolean =>
  thinking?.availability === 'multiple' && thinking.levels.length > 1;

/** "Auto (best model per task)" shows as "Auto". */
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
