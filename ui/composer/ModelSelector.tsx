// The model of the next turn.
import type { ModelInfo } from '@/shared/types/capabilities';
import type { SessionScope } from '@/shared/types/session';
import {
  selectEffectiveModels,
  selectModelsLoaded,
  useSessionConfigStore,
  type ModelTurnPair,
} from '@/ui/foundation/stores/sessionConfigStore';
import { ChoiceMenu } from './ChoiceMenu';

const LOADING_LABEL = 'Loading models…';
export const PENDING_MODEL_TURN_DESCRIPTION = 'Model and Thinking level changes apply from the next turn.';

export interface ModelSelectorProps {
  scope: SessionScope;
  sessionId?: string;
  /** The model in force. */
  value: string;
  /** Chosen for the next turn. */
  modelTurnPair?: ModelTurnPair;
  /** The running turn still uses another. */
  isModelTurnPending?: boolean;
  onChange?(modelId: string): void;
  disabled?: boolean;
  /** In place of what the agent offers. */
  models?: readonly ModelInfo[];
}

export function ModelSelector(props: ModelSelectorProps) {
  const { scope, sessionId, value, modelTurnPair, isModelTurnPending, onChange, disabled, models } = props;
  const { chatModels, codeModels } = useSessionConfigStore((state) => selectEffectiveModels(state, sessionId));
  const isLoaded = useSessionConfigStore((state) => selectModelsLoaded(state, sessionId));
  const isLoading = !models && !isLoaded;
  const selectedId = modelTurnPair?.modelId ?? value;
  const offered = models ?? (scope === 'chat' ? chatModels : codeModels);
  const choices = isLoading
    ? [{ id: '', label: LOADING_LABEL, disabled: true }]
    : offered.map(({ modelId, name, description }) => ({ id: modelId, label: name, description }));
  const label = isLoading ? LOADING_LABEL : (choices.find(({ id }) => id === selectedId)?.label ?? 'Select model');
  return (
    <ChoiceMenu
      label={label}
      title={isLoading ? label : `Model: ${label}`}
      choices={choices}
      value={selectedId}
      onChange={onChange}
      disabled={disabled}
      pendingHint={isModelTurnPending ? PENDING_MODEL_TURN_DESCRIPTION : undefined}
    />
  );
}
