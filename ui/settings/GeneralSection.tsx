// The settings for the whole application.
import { COMPOSER_GESTURE_BINDINGS, type ComposerGesture } from '@/shared/constants/preferences';
import type { AppMode } from '@/shared/types/session';
import { isDevBuild } from '@/ui/foundation/devBuild';
import { Alert } from '@/ui/foundation/kit/Alert';
import { MOD_ENTER_LABELS } from '@/ui/foundation/kit/platform';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { type ChipOption, SettingsChipGroup } from '@/ui/foundation/kit/SettingsChipGroup';
import { THEME_OPTIONS } from '@/ui/foundation/kit/themeOptions';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { type Choice, ChoiceSelect } from './fields';
import { ImportFromOtherAppsCard } from './import/ImportFromOtherAppsCard';
import { CheckboxRow, Hint, plainHeader, type SectionPanelProps, SettingsRow, TitledCard } from './layout';

const MODE_OPTIONS: readonly ChipOption<AppMode>[] = [
  { value: 'chat', label: 'Chat' },
  ...(isDevBuild ? [{ value: 'design', label: 'Design' } as const] : []),
  { value: 'code', label: 'Code' },
];

const GESTURE_OPTIONS: readonly Choice<ComposerGesture>[] = [
  { id: 'queue-on-enter', label: 'Enter to queue' },
  { id: 'steer-on-enter', label: 'Enter to steer' },
];

const DefaultModeSetting = ({ form }: SectionPanelProps) => (
  <TitledCard title="Default mode">
    <SettingsChipGroup
      name="settings-default-mode"
      label="Default mode"
      options={MODE_OPTIONS}
      value={form.defaultMode}
      onChange={form.setter('defaultMode')}
      disabled={!form.ready}
    />
    <Hint>The mode the app opens in when it starts.</Hint>
  </TitledCard>
);

/** A new theme applies immediately, so it is not part of the form. */
function AppearanceSetting() {
  const theme = useUiStore((state) => state.themePreference);
  const setTheme = useUiStore((state) => state.setTheme);
  return (
    <TitledCard title="Appearance">
      <SettingsChipGroup
        name="settings-theme"
        label="Theme"
        options={THEME_OPTIONS}
        value={theme}
        onChange={setTheme}
      />
      <Hint>System follows your operating system's light or dark appearance.</Hint>
    </TitledCard>
  );
}

function ComposerGestureSetting({ form }: SectionPanelProps) {
  // A manually edited file can contain an unknown gesture.
  const key = MOD_ENTER_LABELS[COMPOSER_GESTURE_BINDINGS[form.composerGesture]?.modifierKey ?? 'mod'];
  return (
    <TitledCard title="Behaviour">
      <SettingsRow
        label="Prompting while streaming"
        hint={`Choose what pressing Enter does while the agent is working; ${key} triggers the other action.`}
      >
        <ChoiceSelect
          label="Prompting while streaming"
          options={GESTURE_OPTIONS}
          value={form.composerGesture}
          onChange={form.setter('composerGesture')}
          disabled={!form.ready}
        />
      </SettingsRow>
    </TitledCard>
  );
}

export const GeneralSectionHeader = plainHeader('General', 'Configure global flags.');

export const GeneralSectionPanel = ({ form }: SectionPanelProps) => (
  <>
    <DefaultModeSetting form={form} />
    <AppearanceSetting />
    <ComposerGestureSetting form={form} />
    <ImportFromOtherAppsCard />
    <SettingsCard>
      <CheckboxRow
        label="Debug"
        description="Enable verbose logging and debug output."
        checked={form.debug}
        onCheckedChange={form.handleDebugChange}
        disabled={!form.ready}
      />
    </SettingsCard>
    {form.loadError && <Alert variant="destructive">Failed to load current config; showing defaults.</Alert>}
  </>
);
