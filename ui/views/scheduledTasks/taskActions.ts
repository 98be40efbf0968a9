// The actions for a task, except editing it.
import type { ScheduledTask } from '@/shared/types/scheduledTask';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { openCommittedSession } from '@/ui/foundation/session/sessionStores';
import { useScheduledTasksStore } from '@/ui/foundation/stores/scheduledTasksStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { settleShell } from '../shell/settleShell';
import { dropDraft, showFirstTask, showProblem, useTasksDialogStore } from './tasksDialogStore';

const { getState, setState } = useTasksDialogStore;

export async function toggleTask({ id, enabled }: ScheduledTask): Promise<void> {
  const { panel } = getState();
  setState({ problem: undefined });
  try {
    await useScheduledTasksStore.getState().setTaskEnabled(id, !enabled);
  } catch (error) {
    console.error('[scheduledTasks] setTaskEnabled failed:', loggableError(error));
    showProblem(panel, 'change', 'Could not update the task. Try again.');
  }
}

export async function deleteTask(task: ScheduledTask): Promise<void> {
  const { panel } = getState();
  setState({ problem: undefined, deleting: task });
  try {
    await useScheduledTasksStore.getState().deleteTask(task.id);
    announce('Deleted');
    dropDraft(task.id);
    if (getState().panel === panel) showFirstTask();
  } catch (error) {
    console.error('[scheduledTasks] deleteTask failed:', loggableError(error));
    showProblem(panel, 'change', 'Could not delete the task. Try again.');
  } finally {
    setState({ deleting: undefined });
  }
}

/** Starts a run and opens its chat, unless the user has left the panel by then. */
export async function runTaskNow({ id }: ScheduledTask, onShown: () => void): Promise<void> {
  const { panel, startingRun } = getState();
  if (startingRun) return;
  setState({ startingRun: true, problem: undefined });
  const failed = (text: string) => (error: unknown) => {
    console.error('[scheduledTasks] run now failed:', loggableError(error));
    showProblem(panel, 'run', text);
  };
  try {
    const { sessionId } = await ipc.runScheduledTaskNow(id);
    if (getState().panel !== panel) return;
    const { activeAppMode, setActiveAppMode } = useUiStore.getState();
    if (activeAppMode !== 'chat') {
      setActiveAppMode('chat');
      await settleShell();
    }
    const open = async () => {
      await ipc.openSession(sessionId);
      onShown();
    };
    await openCommittedSession('chat', sessionId, open, failed('The run started, but its chat could not be opened.'));
  } catch (error) {
    failed('Could not start the run. Try again.')(error);
  } finally {
    setState({ startingRun: false });
  }
}
