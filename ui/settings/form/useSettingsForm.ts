// The state of the settings screen: the values on it, what they were when last stored, Save and Cancel.
import { useEffect, useState } from 'react';
import type { DesktopConfig } from '@/shared/types/config';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { showToast } from '@/ui/foundation/toast';
import { useConfig } from '@/ui/foundation/useConfig';
import {
  buildSavePatch,
  buildSnapshot,
  editsOf,
  resolveSaveSnapshot,
  type SettingsSnapshot,
  snapshotsEqual,
} from './snapshot';
import { useNotificationSwitches } from './useNotificationSwitches';

interface FormState {
  open: boolean;
  /** Counts the openings, so that a Save which outlasts its own leaves the next alone. */
  opening: number;
  fields: SettingsSnapshot;
  saved: SettingsSnapshot;
  /** The last configuration that came. */
  received?: DesktopConfig;
  /** It came while there were unsaved changes, and waits for them to go. */
  heldBack: boolean;
  saving: boolean;
  loadError: boolean;
}

function emptyForm(open: boolean, opening: number): FormState {
  const defaults = buildSnapshot();
  return { open, opening, fields: defaults, saved: defaults, heldBack: false, saving: false, loadError: false };
}

/** The next step by which the form follows the screen and the configuration; the same state when none is due. */
function follow(state: FormState, open: boolean, config: DesktopConfig | undefined, loading: boolean): FormState {
  if (open !== state.open) return open ? emptyForm(open, state.opening + 1) : { ...state, open };
  if (!open || loading) return state;
  if (!config) return state.loadError ? state : { ...state, loadError: true };
  if (config !== state.received) return { ...state, received: config, heldBack: true };
  if (!state.heldBack || state.saving || !snapshotsEqual(state.saved, state.fields)) return state;
  const stored = buildSnapshot(config);
  return { ...state, fields: stored, saved: stored, heldBack: false };
}

/** The sign-in step takes the open screen away and brings it back; unsaved changes wait here meanwhile. */
let unsaved: Pick<FormState, 'fields' | 'saved'> | undefined;

export type SettingsForm = ReturnType<typeof useSettingsForm>;

export function useSettingsForm(open: boolean) {
  const { config, loading, saveConfig } = useConfig({ enabled: open });
  const { hasReceived, ...offered } = useSessionConfigStore((store) => store.capabilitiesState);
  const notifications = useNotificationSwitches(config);
  const [state, setState] = useState<FormState>(() => ({ ...emptyForm(open, 0), ...unsaved }));
  // While drawing, so that no frame shows a ready form with other values than the stored ones.
  const next = follow(state, open, config, loading);
  if (next !== state) setState(next);

  const { fields, saved, opening, saving, loadError } = state;
  const ready = open && config !== undefined;

  useEffect(() => {
    unsaved = open && !snapshotsEqual(saved, fields) ? { fields, saved } : undefined;
  }, [open, fields, saved]);

  const setter =
    <Key extends keyof SettingsSnapshot>(key: Key) =>
    (value: SettingsSnapshot[Key]) =>
      setState((form) => ({ ...form, fields: { ...form.fields, [key]: value } }));

  async function handleSave(): Promise<void> {
    const update = (change: (form: FormState) => Partial<FormState>) =>
      setState((form) => (form.opening === opening ? { ...form, ...change(form) } : form));
    update(() => ({ saving: true }));
    try {
      // The page is not told when the file is edited by hand.
      const source = { fresh: await ipc.getConfig(), initial: saved, fields };
      await saveConfig(buildSavePatch(source));
      const decided = resolveSaveSnapshot(source);
      // Edits since the click stay. A configuration that was held back is older than what has just been written.
      update((form) => ({ saved: decided, fields: { ...decided, ...editsOf(fields, form.fields) }, heldBack: false }));
    } catch (error) {
      showToast('error', errorMessage(error));
    }
    update(() => ({ saving: false }));
  }

  return {
    ...fields,
    ...offered,
    ...notifications,
    capabilitiesReceived: hasReceived,
    ready,
    saving,
    loadError,
    hasChanges: ready && !snapshotsEqual(saved, fields),
    handleSave,
    handleCancel: () => setState((form) => ({ ...form, fields: form.saved })),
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
