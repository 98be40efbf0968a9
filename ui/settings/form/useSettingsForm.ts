// The state of the settings screen: the values on it, what they were when last stored, Save and Cancel.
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
  /** What was stored when the user began to edit. */
  base: SettingsSnapshot;
  edits: Partial<SettingsSnapshot>;
}

const fieldsOf = ({ base, edits }: Draft): SettingsSnapshot => ({ ...base, ...edits });
const hasEdits = (draft: Draft): boolean => !snapshotsEqual(draft.base, fieldsOf(draft));

/** Not the component's state: signing in takes the open screen away and brings it back, with the unsaved edits. */
const useDraftStore = create<{ draft?: Draft }>()(() => ({}));
const setDraft = (draft?: Draft): void => useDraftStore.setState({ draft });
// At the next opening: while the settings close, they still show the edits.
useSettingsStore.subscribe(({ open }, before) => open && !before.open && setDraft());

export type SettingsForm = ReturnType<typeof useSettingsForm>;

export function useSettingsForm(open: boolean) {
  const { config, loading } = useConfig({ enabled: open });
  const { hasReceived, ...offered } = useSessionConfigStore((store) => store.capabilitiesState);
  const notifications = useNotificationSwitches(config);
  const [saving, setSaving] = useState(false);
  const kept = useDraftStore((state) => state.draft);
  // Without edits, the form shows every new configuration at once.
  const draft = kept && (saving || hasEdits(kept)) ? kept : { base: buildSnapshot(config), edits: {} };
  const fields = fieldsOf(draft);
  const ready = config !== undefined;

  const setter =
    <Key extends keyof SettingsSnapshot>(key: Key) =>
    (value: SettingsSnapshot[Key]) =>
      setDraft({ ...draft, edits: { ...draft.edits, [key]: value } });

  async function handleSave(): Promise<void> {
    setSaving(true);
    try {
      // The page is not told when the file is edited by hand.
      const source = { fresh: await ipc.getConfig(), initial: draft.base, fields };
      await saveConfig(buildSavePatch(source));
      // What was edited since the click stays unsaved.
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
    handleDebugChange: setter('debug'),
    setRemoteWorkspace: setter('remoteWorkspace'),
    setDefaultMode: setter('defaultMode'),
    setComposerGesture: setter('composerGesture'),
    setChatPermissionMode: setter('chatPermissionMode'),
    setChatModel: setter('chatModel'),
    setChatAutoMemoryEnabled: setter('chatAutoMemoryEnabled'),
    setCodePermissionMode: setter('codePermissionMode'),
    setCodeModel: setter('codeModel'),
    setCodeMode: setter('codeMode'),
    setCodeDiffView: setter('codeDiffView'),
  };
}
