// What the dialog of scheduled tasks shows, and what was typed into its forms: that outlasts the dialog and the
// page, until it is saved or cancelled.
import { z } from 'zod';
import { create } from 'zustand';
import type { ScheduledTask } from '@/shared/types/scheduledTask';
import { keepStored, readStored } from '@/ui/foundation/storedRecord';
import { useScheduledTasksStore } from '@/ui/foundation/stores/scheduledTasksStore';
import { withoutKeys } from '@/ui/foundation/stores/storeUpdates';
import { showToast } from '@/ui/foundation/toast';
import { type TaskDraft, taskDraftSchema } from './taskDraft';

const STORAGE_KEY = 'vexel-task-drafts';

/** A form without a task is that of a new one. */
export type Panel = { kind: 'view'; taskId: string } | { kind: 'form'; taskId?: string };

interface TasksDialogState {
  /** None until the tasks were read. Every opening of a panel makes a new record. */
  panel: Panel | undefined;
  /** What failed on this panel. */
  problem: { of: 'run' | 'change'; text: string } | undefined;
  /** By the task's id; that of a new one by an empty id. */
  drafts: Record<string, TaskDraft>;
  saving: boolean;
  /** Stays in view until the answer, though the list without it comes first. */
  deleting: ScheduledTask | undefined;
  startingRun: boolean;
}

const storedDrafts = readStored(STORAGE_KEY, z.record(z.string(), taskDraftSchema)) ?? {};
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

export const keepDraft = (taskId = '', draft: TaskDraft): void =>
  setState(({ drafts }) => ({ drafts: { ...drafts, [taskId]: draft } }));

export const dropDraft = (taskId = ''): void => setState(({ drafts }) => ({ drafts: withoutKeys(drafts, [taskId]) }));

/** Something was typed into the form that is shown. */
export const isHalfWritten = ({ panel, drafts }: TasksDialogState): boolean =>
  panel?.kind === 'form' && (panel.taskId ?? '') in drafts;

/** For the end of an opening: the next one begins with the first task, or with the form that was left half written. */
export function leavePanel(): void {
  const { panel } = getState();
  showPanel(panel && isHalfWritten(getState()) ? { ...panel } : undefined);
}

/** On the panel where the user asked for it; once that is gone, as a notice. */
export function tellProblem(panel: Panel | undefined, of: 'run' | 'change', text: string): void {
  if (getState().panel === panel) setState({ problem: { of, text } });
  else showToast('error', text);
}
