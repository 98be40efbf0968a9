// Selects the model for the next turn. The feature "thinking-level-ui" replaces the plain menu with one that has a
// search field and thinking levels.
import { useEffect, useRef } from 'react';
import { useDevFeature } from '@/ui/foundation/useDevFeature';
import { ChoiceMenu } from './ChoiceMenu';
import {
  LOADING_OPTION,
  modelTrigger,
  toChoice,
  useBaseModelSelectorOptions,
  type ModelSelectorProps,
} from './modelOptions';
import { ThinkingModelSelector } from './ThinkingModelSelector';

export function ModelSelector(props: ModelSelectorProps) {
  const { open, onOpenChange } = props;
  const hasThinkingUi = useDevFeature('thinking-level-ui');
  const hadThinkingUi = useRef(hasThinkingUi);
  useEffect(() => {
    if (open && hadThinkingUi.current !== hasThinkingUi) onOpenChange?.(false);
    hadThinkingUi.current = hasThinkingUi;
  }, [hasThinkingUi, open, onOpenChange]);
  return hasThinkingUi ? <ThinkingModelSelector {...props} /> : <LegacyModelSelector {...props} />;
}

function LegacyModelSelector(props: ModelSelectorProps) {
  const { offered, isLoading, selectedId } = useBaseModelSelectorOptions(props);
  return (
    <ChoiceMenu
      {...modelTrigger(props, isLoading, offered.find(({ modelId }) => modelId === selectedId)?.name)}
      choices={isLoading ? [LOADING_OPTION] : offered.map(toChoice)}
      value={selectedId}
      onChange={(id) => id !== selectedId && props.onChange?.(id)}
      open={props.open}
      onOpenChange={props.onOpenChange}
    />
  );
}
