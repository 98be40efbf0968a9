// Selects how much the agent may do without asking, starting with the next turn.
import type { PermissionModeInfo } from '@/shared/types/capabilities';
import {
  selectEffectivePermissionModes,
  selectPermissionModesLoaded,
  useSessionConfigStore,
} from '@/ui/foundation/stores/sessionConfigStore';
import { ChoiceMenu } from './ChoiceMenu';
import type { OpenStateProps } from './SelectorFrame';

const LOADING_LABEL = 'Loading modes…';

interface PermissionModeSelectorProps extends OpenStateProps {
  value: string;
  sessionId?: string;
  onChange?(modeId: string): void;
  /** Replaces the modes that the agent offers. */
  permissionModes?: readonly PermissionModeInfo[];
}

export function PermissionModeSelector({
  value,
  sessionId,
  onChange,
  permissionModes,
  ...openState
}: PermissionModeSelectorProps) {
  const offered = useSessionConfigStore((state) => selectEffectivePermissionModes(state, sessionId));
  const isLoaded = useSessionConfigStore((state) => selectPermissionModesLoaded(state, sessionId));
  const isLoading = !permissionModes && !isLoaded;
  const choices = isLoading
    ? [{ id: '', label: LOADING_LABEL, disabled: true }]
    : (permissionModes ?? offered).map(({ id, name, description }) => ({ id, label: name, description }));
  const label = isLoading ? LOADING_LABEL : (choices.find(({ id }) => id === value)?.label ?? 'Select mode');
  return (
    <ChoiceMenu
      label={label}
      title={`Mode: ${label}`}
      choices={choices}
      value={value}
      // A session may be running a prompt that was queued with another mode than the one shown. Choosing the shown one
      // again applies it to that prompt too.
      onChange={(id) => (id !== value || sessionId) && onChange?.(id)}
      {...openState}
      // If there isn't enough room, the model's name is shortened first.
      className="max-w-36 @xs:shrink-0"
    />
  );
}
