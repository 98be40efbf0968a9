// The state of the settings screen: its current values, the stored ones, and the Save and Cancel actions.
import { useState } from 'react';
import { create } from 'zustand';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSettingsStore } from '@/ui/foundation/stores/settingsStore';
import { showToast } from '@/ui/foundation/toast';
import { saveConfig, useConfig } from '@/ui/foundation/useConfig';
import {
  buildSavePatch,
  buildSnapshot,
  editsOf,
  resolveSaveSnapshot,
  type SettingsSnapshot,
  snapshotsEqual,
} from './snapshot';
import { useNotificationSwitches } from './useNotificationSwitches';

interface Draft {
  /** The stored values when the user started editing. */
  base: SettingsSnapshot;
  edits: Partial<SettingsSnapshot>;
}

const fieldsOf = ({ base, edits }: Draft): SettingsSnapshot => ({ ...base, ...edits });
const hasEdits = (draft: Draft): boolean => !snapshotsEqual(draft.base, fieldsOf(draft));

/** A store instead of component state, so that unsaved edits survive a sign-in, which unmounts the settings screen. */
const useDraftStore = create<{ draft?: Draft }>()(() => ({}));
const setDraft = (draft?: Draft): void => useDraftStore.setState({ draft });
// Reset the draft on opening, not on closing, because the settings still show the edits while they fade out.
useSettingsStore.subscribe(({ open }, before) => open && !before.open && setDraft());

export type SettingsForm = ReturnType<typeof useSettingsForm>;

export function useSettingsForm(open: boolean) {
  const { config, loading } = useConfig({ enabled: open });
  const { hasReceived, ...offered } = useSessionConfigStore((store) => store.capabilitiesState);
  const notifications = useNotificationSwitches(config);
  const [saving, setSaving] = useState(false);
  const kept = useDraftStore((state) => state.draft);
  // Without edits, the form shows every new configuration immediately.
  const draft = kept && (saving || hasEdits(kept)) ? kept : { base: buildSnapshot(config), edits: {} };
  const fields = fieldsOf(draft);
  const ready = config !== undefined;

  /** Returns the function that changes a setting. */
  const setter =
    <Key extends keyof SettingsSnapshot>(key: Key) =>
    (value: SettingsSnapshot[Key]) =>
      setDraft({ ...draft, edits: { ...draft.edits, [key]: value } });

  async function handleSave(): Promise<void> {
    setSaving(true);
    try {
      // Read the file again, because the page isn't notified if the user edits it manually.
      const source = { fresh: await ipc.getConfig(), initial: draft.base, fields };
      await saveConfig(buildSavePatch(source));
      // Edits made since the click stay unsaved.
      const { edits } = useDraftStore.getState().draft ?? {};
      setDraft({ base: resolveSaveSnapshot(source), edits: editsOf(fields, { ...fields, ...edits }) });
      announce('Saved');
    } catch (error) {
      showToast('error', errorMessage(error));
    }
    setSaving(false);
  }

  return {
    ...fields,
    ...offered,
    ...notifications,
    capabilitiesReceived: hasReceived,
    ready,
    saving,
    loadError: open && !loading && !config,
    hasChanges: ready && hasEdits(draft),
    handleSave,
    handleCancel: () => setDraft(),
    setter,
    handleDebugChange: setter('debug'),
    setRemoteWorkspace: setter('remoteWorkspace'),
  };
}
