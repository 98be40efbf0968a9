// What the dialog for scheduled tasks shows, and the drafts of its forms. A draft survives closing the dialog and
// reloading the page, until it is saved or cancelled.
import { z } from 'zod';
import { create } from 'zustand';
import type { ScheduledTask } from '@/shared/types/scheduledTask';
import { keepStored, readStored } from '@/ui/foundation/storedRecord';
import { useScheduledTasksStore } from '@/ui/foundation/stores/scheduledTasksStore';
import { withoutKeys } from '@/ui/foundation/stores/storeUpdates';
import { showToast } from '@/ui/foundation/toast';
import { type KeptDraft, keptDraftSchema } from './taskDraft';

const STORAGE_KEY = 'vexel-task-drafts';

/** A form without a task id creates a new task. */
export type Panel = { kind: 'view'; taskId: string } | { kind: 'form'; taskId?: string };

interface TasksDialogState {
  /**
   * Undefined until the tasks are loaded. A panel is a new object each time it opens, so that an action can tell
   * whether its panel is still open.
   */
  panel: Panel | undefined;
  /** The error to show on the current panel. */
  problem: { of: 'run' | 'change'; text: string } | undefined;
  /** By task id. The draft of a new task has an empty id. */
  drafts: Record<string, KeptDraft>;
  saving: boolean;
  /**
   * The task that is being deleted. It stays visible until the main process replies, although the new list without it
   * arrives earlier.
   */
  deleting: ScheduledTask | undefined;
  startingRun: boolean;
}

const storedDrafts = readStored(STORAGE_KEY, z.record(z.string(), keptDraftSchema)) ?? {};
const [halfWritten] = Object.keys(storedDrafts);

export const useTasksDialogStore = create<TasksDialogState>()(() => ({
  panel: halfWritten === undefined ? undefined : { kind: 'form', taskId: halfWritten || undefined },
  problem: undefined,
  drafts: storedDrafts,
  saving: false,
  deleting: undefined,
  startingRun: false,
}));
const { getState, setState, subscribe } = useTasksDialogStore;

subscribe(({ drafts }, before) => {
  if (drafts !== before.drafts) keepStored(STORAGE_KEY, drafts);
});

export const showPanel = (panel: Panel | undefined): void => setState({ panel, problem: undefined });

export function showFirstTask(): void {
  const first = useScheduledTasksStore.getState().tasks[0];
  showPanel(first ? { kind: 'view', taskId: first.id } : { kind: 'form' });
}

export const keepDraft = (taskId = '', draft: KeptDraft): void =>
  setState(({ drafts }) => ({ drafts: { ...drafts, [taskId]: draft } }));

export const dropDraft = (taskId = ''): void => setState(({ drafts }) => ({ drafts: withoutKeys(drafts, [taskId]) }));

/** Whether the user has typed something into the current form. */
export const hasUnsavedInput = ({ panel, drafts }: TasksDialogState): boolean =>
  panel?.kind === 'form' && (panel.taskId ?? '') in drafts;

/** Call this when the dialog closes. It will reopen with the first task, or with a half-written form. */
export function leavePanel(): void {
  const { panel } = getState();
  showPanel(panel && hasUnsavedInput(getState()) ? { ...panel } : undefined);
}

/** Shows an error on the panel where it occurred, or as a notice if that panel is closed. */
export function showProblem(panel: Panel | undefined, of: 'run' | 'change', text: string): void {
  if (getState().panel === panel) setState({ problem: { of, text } });
  else showToast('error', text);
}
