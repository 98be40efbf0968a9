// A plain menu of choices in the composer's toolbar.
import { ChoiceMark, DropdownMenuItem } from '@/ui/foundation/kit/DropdownMenu';
import { SelectorFrame, useDropdownOpenState, type OpenStateProps, type TriggerProps } from './SelectorFrame';

export interface Choice {
  id: string;
  label: string;
  description?: string;
  disabled?: boolean;
}

interface ChoiceMenuProps extends TriggerProps, OpenStateProps {
  choices: readonly Choice[];
  value: string;
  /** Also called if the user selects the current choice again. */
  onChange?(id: string): void;
}

export function ChoiceMenu({ choices, value, onChange, open, onOpenChange, ...trigger }: ChoiceMenuProps) {
  const openState = useDropdownOpenState(open, onOpenChange, trigger.disabled);
  return (
    <SelectorFrame {...trigger} {...openState}>
      {choices.map((choice) => {
        const isChosen = choice.id === value;
        return (
          <DropdownMenuItem
            key={choice.id}
            disabled={choice.disabled}
            aria-current={isChosen || undefined}
            onSelect={() => onChange?.(choice.id)}
          >
            <ChoiceText choice={choice} />
            <ChoiceMark isChosen={isChosen} />
          </DropdownMenuItem>
        );
      })}
    </SelectorFrame>
  );
}

/** `aside` is shown to the right of the name. */
export const ChoiceText = ({ choice, aside }: { choice: Choice; aside?: string }) => (
  <span className="min-w-0 flex-1">
    <span className="flex items-baseline justify-between gap-2">
      <span className="truncate font-medium">{choice.label}</span>
      {aside && <span className="shrink-0 text-xs text-muted-foreground">{aside}</span>}
    </span>
    {choice.description && (
      <span className="block text-xs text-pretty text-muted-foreground">{choice.description}</span>
    )}
  </span>
);
