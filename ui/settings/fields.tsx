// The select fields of the settings form.
import type { ModelInfo } from '@/shared/types/capabilities';
import { isPermissionMode, type PermissionMode } from '@/shared/types/session';
import { SelectMenu } from '@/ui/foundation/kit/SelectMenu';
import { type SectionPanelProps, SettingsField } from './layout';

export interface Choice<Value extends string> {
  id: Value;
  label: string;
}

interface ChoiceSelectProps<Value extends string> {
  label: string;
  options: readonly Choice<Value>[];
  value: Value;
  onChange: (value: Value) => void;
  disabled: boolean;
}

/** A select with a fixed list of values. */
export function ChoiceSelect<Value extends string>({ label, onChange, ...select }: ChoiceSelectProps<Value>) {
  function choose(id: string): void {
    const chosen = select.options.find((option) => option.id === id);
    if (chosen) onChange(chosen.id);
  }
  return <SelectMenu {...select} ariaLabel={label} onChange={choose} />;
}

/** Two fields side by side, the second twice as wide. */
export const FIELD_PAIR = 'grid grid-cols-1 gap-3 @md:grid-cols-[1fr_2fr]';

interface SessionDefaultsProps extends SectionPanelProps {
  models: ModelInfo[];
  model: string;
  onModelChange: (model: string) => void;
  permissionMode: PermissionMode;
  onPermissionModeChange: (mode: PermissionMode) => void;
}

/** The permission mode and the model for new sessions, with the options that the agent offers. */
export function SessionDefaults({ form, ...props }: SessionDefaultsProps) {
  const disabled = !form.ready || !form.capabilitiesReceived;
  return (
    <div className={FIELD_PAIR}>
      <SettingsField label="Permission mode">
        <SelectMenu
          ariaLabel="Permission mode"
          options={form.permissionModes.map(({ id, name }) => ({ id, label: name }))}
          value={props.permissionMode}
          onChange={(id) => isPermissionMode(id) && props.onPermissionModeChange(id)}
          disabled={disabled}
        />
      </SettingsField>
      <SettingsField label="Model">
        <SelectMenu
          ariaLabel="Model"
          options={props.models.map(({ modelId, name, description }) => ({ id: modelId, label: name, description }))}
          value={props.model}
          onChange={props.onModelChange}
          disabled={disabled}
        />
      </SettingsField>
    </div>
  );
}
