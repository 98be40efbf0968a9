// The contents of the model menus: which models they list, the search, and the thinking levels.
import type { ModelInfo, ModelThinking } from '@/shared/types/capabilities';
import type { SessionScope } from '@/shared/types/session';
import {
  selectEffectiveModels,
  selectModelsLoaded,
  useSessionConfigStore,
  type ModelTurnPair,
} from '@/ui/foundation/stores/sessionConfigStore';
import { hasThinkingChoice } from '@/ui/foundation/stores/modelLists';
import type { Choice } from './ChoiceMenu';
import type { OpenStateProps, TriggerProps } from './SelectorFrame';

export const PENDING_MODEL_TURN_DESCRIPTION = 'Model and Thinking level changes apply from the next turn.';
const THINKING_LEVEL_HELP =
  'A higher Thinking level can give a more thorough response, but it can take longer and use your limits faster.';

export interface ModelSelectorProps extends OpenStateProps {
  scope: SessionScope;
  sessionId?: string;
  /** The current model. */
  value: string;
  /** The choice for the next turn. */
  modelTurnPair?: ModelTurnPair;
  /** The running turn still uses the previous choice. */
  isModelTurnPending?: boolean;
  onChange?(modelId: string): void;
  onThinkingChange?(modelId: string, level: string): void;
  /** Replaces the models that the agent offers. */
  models?: readonly ModelInfo[];
}

export interface ModelOption extends Choice {
  thinkingLabel?: string;
  /** Set if there is something to choose or to explain. */
  thinkingFlyout?: ModelThinking;
  canEditThinking?: boolean;
}

export const LOADING_OPTION: ModelOption = { id: '', label: 'Loading models…', disabled: true };

export const toChoice = ({ modelId, name, description }: ModelInfo): Choice => ({
  id: modelId,
  label: name,
  description,
});

export function useBaseModelSelectorOptions({ scope, sessionId, value, modelTurnPair, models }: ModelSelectorProps) {
  const { chatModels, codeModels } = useSessionConfigStore((state) => selectEffectiveModels(state, sessionId));
  const isLoaded = useSessionConfigStore((state) => selectModelsLoaded(state, sessionId));
  return {
    offered: models ?? (scope === 'chat' ? chatModels : codeModels),
    isLoading: !models && !isLoaded,
    selectedId: modelTurnPair?.modelId ?? value,
  };
}

/** `shown` describes the chosen model, if the list contains it. */
export function modelTrigger(props: ModelSelectorProps, isLoading: boolean, shown = 'Select model'): TriggerProps {
  return {
    label: isLoading ? LOADING_OPTION.label : shown,
    title: isLoading ? LOADING_OPTION.label : `Model: ${shown}`,
    pendingHint: props.isModelTurnPending ? PENDING_MODEL_TURN_DESCRIPTION : undefined,
    disabled: props.disabled,
  };
}

// ---- Search

/** A lower rank is a better match. Undefined for a model that doesn't match. */
function modelSearchRank({ name, modelId }: ModelInfo, normalizedQuery: string): number | undefined {
  const provider = modelId.includes('/') ? modelId.split('/', 1) : [];
  const fields = [name, modelId, ...provider].map((field) => field.toLowerCase());
  if (fields.includes(normalizedQuery)) return 0;
  if (fields.some((field) => field.startsWith(normalizedQuery))) return 1;
  return fields.some((field) => field.includes(normalizedQuery)) ? 2 : undefined;
}

export function searchModels(models: readonly ModelInfo[], query: string): readonly ModelInfo[] {
  if (query === '') return models;
  const ranks = models.map((model) => modelSearchRank(model, query.toLowerCase()));
  return [0, 1, 2].flatMap((rank) => models.filter((_model, index) => ranks[index] === rank));
}

// ---- Thinking levels

export const formatThinkingLevel = (value: string): string => value.charAt(0).toUpperCase() + value.slice(1);

export const listsLevels = ({ availability }: ModelThinking): boolean =>
  availability === 'multiple' || availability === 'fixed';

export function thinkingDisplayLabel({ thinking }: ModelInfo, modelThinkingSupported: boolean): string | undefined {
  if (!modelThinkingSupported || !thinking) return undefined;
  if (listsLevels(thinking)) return thinking.currentValue && formatThinkingLevel(thinking.currentValue);
  return thinking.availability === 'routed' ? 'Varies by model.' : '-';
}

function resolveThinkingFlyout(model: ModelInfo, modelThinkingSupported: boolean): ModelThinking | undefined {
  const { thinking } = model;
  if (!modelThinkingSupported || !thinking) return undefined;
  if (thinking.availability === 'multiple' && !hasThinkingChoice(model)) return undefined;
  return thinking.availability === 'routed' && thinking.virtual === 'auto' ? undefined : thinking;
}

const resolveCanEditThinking = (model: ModelInfo, sessionCatalogEditable: boolean, modelThinkingSupported: boolean) =>
  sessionCatalogEditable && modelThinkingSupported && hasThinkingChoice(model);

export const toModelOption = (model: ModelInfo, isEditable: boolean, modelThinkingSupported: boolean): ModelOption => ({
  ...toChoice(model),
  thinkingLabel: thinkingDisplayLabel(model, modelThinkingSupported),
  thinkingFlyout: resolveThinkingFlyout(model, modelThinkingSupported),
  canEditThinking: resolveCanEditThinking(model, isEditable, modelThinkingSupported),
});

const EXPLANATIONS: Readonly<Record<ModelThinking['availability'], string>> = {
  multiple: THINKING_LEVEL_HELP,
  fixed: 'This model has one fixed Thinking level. No other levels are available.',
  'provider-controlled': 'The provider controls Thinking level for this model.',
  unsupported: 'Manual Thinking level selection is unavailable for this model.',
  routed: 'Thinking level depends on the concrete Routed model.',
};

export const informationalCopy = ({ availability }: ModelThinking): string => EXPLANATIONS[availability];
