// The dialog for scheduled tasks: the list on the left, and one task or a form on the right.
import { Plus } from 'lucide-react';
import { useEffect, useLayoutEffect, useMemo, useState } from 'react';
import type { ScheduledTask } from '@/shared/types/scheduledTask';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { useExitToConversation } from '@/ui/foundation/exitToConversation';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { Dialog, DialogCloseButton, DialogContent, DialogTitle } from '@/ui/foundation/kit/Dialog';
import { useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useScheduledTasksStore } from '@/ui/foundation/stores/scheduledTasksStore';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { showToast } from '@/ui/foundation/toast';
import { useConfig } from '@/ui/foundation/useConfig';
import { deleteTask, runTaskNow, toggleTask } from './taskActions';
import { TaskDetailPanel } from './TaskDetailPanel';
import { TaskFormPanel } from './TaskFormPanel';
import { modelLabel } from './taskLabels';
import { TaskListItem } from './TaskListItem';
import {
  dropDraft,
  hasUnsavedInput,
  leavePanel,
  showFirstTask,
  showPanel,
  useTasksDialogStore,
} from './tasksDialogStore';

/** Returns the panel to show, or undefined until the tasks have been loaded. */
function usePanel() {
  const [isRead, setRead] = useState(false);
  const panel = useTasksDialogStore((state) => state.panel);
  const hasNoTasks = useScheduledTasksStore(({ tasks }) => tasks.length === 0);
  useEffect(() => {
    let gone = false;
    const show = () => {
      if (gone) return;
      if (!useTasksDialogStore.getState().panel) showFirstTask();
      setRead(true);
    };
    useScheduledTasksStore
      .getState()
      .loadTasks()
      .catch((error: unknown) => showToast('error', errorMessage(error)))
      // If loading fails, show the tasks that are already known.
      .finally(show);
    return () => {
      gone = true;
      leavePanel();
    };
  }, []);
  // If the last task is deleted elsewhere, the list disappears, and with it the button for a new task.
  const hasNothingToView = hasNoTasks && panel?.kind === 'view';
  useLayoutEffect(() => {
    if (hasNothingToView) showFirstTask();
  }, [hasNothingToView]);
  return isRead ? panel : undefined;
}

const showTask = (taskId: string): void => showPanel({ kind: 'view', taskId });

interface TaskListProps {
  selectedId: string | undefined;
  /** Whether a narrow window hides the list, to leave room for the form. */
  hiddenIfNarrow: boolean;
}

function TaskList({ selectedId, hiddenIfNarrow }: TaskListProps) {
  const tasks = useScheduledTasksStore((state) => state.tasks);
  const { stop, listProps } = useRowFocus(
    useMemo(() => tasks.map(({ id }) => id), [tasks]),
    selectedId,
  );
  return (
    <div
      className={cn(
        'flex max-h-1/3 shrink-0 flex-col border-b bg-sidebar sm:max-h-none sm:w-68 sm:border-r sm:border-b-0',
        hiddenIfNarrow && 'max-sm:hidden',
      )}
    >
      <div className="p-3 pt-3.5 pr-14 sm:pt-3 sm:pr-3">
        <Button variant="outline" className="w-full" onClick={() => showPanel({ kind: 'form' })}>
          <Plus aria-hidden />
          New task
        </Button>
      </div>
      <div
        {...listProps}
        role="group"
        aria-label="Tasks"
        className="flex min-h-0 flex-col gap-px overflow-y-auto pr-0.5 pb-3 pl-3 [scrollbar-gutter:stable]"
      >
        {tasks.map((task) => (
          <TaskListItem
            key={task.id}
            task={task}
            selected={task.id === selectedId}
            isStop={task.id === stop}
            onSelect={showTask}
          />
        ))}
      </div>
    </div>
  );
}

interface ShownTaskProps {
  task: ScheduledTask;
  defaultModelId: string;
  onRunShown(): void;
}

function ShownTask({ task, defaultModelId, onRunShown }: ShownTaskProps) {
  const { chatModels, permissionModes } = useSessionConfigStore((state) => state.capabilitiesState);
  const { problem, startingRun } = useTasksDialogStore();
  const problemOf = (kind: 'run' | 'change') => (problem?.of === kind ? problem.text : undefined);
  return (
    <TaskDetailPanel
      task={task}
      modelLabel={modelLabel(task.model, defaultModelId, chatModels)}
      permissionLabel={permissionModes.find(({ id }) => id === task.permissionMode)?.name ?? task.permissionMode}
      onEdit={() => showPanel({ kind: 'form', taskId: task.id })}
      onToggleEnabled={() => void toggleTask(task)}
      onDelete={() => void deleteTask(task)}
      actionError={problemOf('change')}
      runNow={{ start: () => void runTaskNow(task, onRunShown), pending: startingRun, error: problemOf('run') }}
    />
  );
}

/** Mounted for one opening of the dialog. */
function TasksScreen({ onClose, onRunShown }: { onClose: () => void; onRunShown: () => void }) {
  const panel = usePanel();
  const tasks = useScheduledTasksStore((state) => state.tasks);
  const deleting = useTasksDialogStore((state) => state.deleting);
  const isShown = ({ id }: ScheduledTask) => id === panel?.taskId;
  const task = tasks.find(isShown) ?? (deleting && isShown(deleting) ? deleting : undefined);
  const { model: defaultModelId } = useConfig().chatDefaults;

  function cancel(): void {
    dropDraft(panel?.taskId);
    if (task) showTask(task.id);
    else if (tasks.length > 0) showFirstTask();
    else onClose();
  }
  return (
    <>
      {tasks.length > 0 && <TaskList selectedId={task?.id} hiddenIfNarrow={panel?.kind === 'form'} />}
      <div className="flex min-h-0 min-w-0 flex-1 flex-col">
        {panel?.kind === 'form' && (
          <TaskFormPanel
            key={panel.taskId ?? ''}
            task={task}
            draftId={panel.taskId}
            defaultModelId={defaultModelId}
            onSaved={({ id }) => showTask(id)}
            onCancel={cancel}
          />
        )}
        {panel?.kind === 'view' && task && (
          <ShownTask key={task.id} task={task} defaultModelId={defaultModelId} onRunShown={onRunShown} />
        )}
        {panel?.kind === 'view' && !task && (
          <p className="m-auto p-6 text-muted-foreground">Select a task, or create a new one.</p>
        )}
      </div>
      <DialogCloseButton onClose={onClose} />
    </>
  );
}

/** Focuses the dialog itself. While the tasks load, its only button is "Close", which a second Enter would press. */
function focusDialog(event: Event): void {
  event.preventDefault();
  if (event.target instanceof HTMLElement) event.target.focus();
}

interface ScheduledTasksDialogProps {
  open: boolean;
  onOpenChange(open: boolean): void;
}

export function ScheduledTasksDialog({ open, onOpenChange }: ScheduledTasksDialogProps) {
  const hasTasks = useScheduledTasksStore(({ tasks }) => tasks.length > 0);
  // Closing the dialog keeps a half-written form for the next time.
  const { goToConversation, onCloseAutoFocus } = useExitToConversation(open, () => onOpenChange(false));
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        testId="scheduled-tasks"
        aria-describedby={undefined}
        onOpenAutoFocus={focusDialog}
        onCloseAutoFocus={onCloseAutoFocus}
        preventCloseOnBackdropClick={useTasksDialogStore(hasUnsavedInput)}
        className={cn(
          'h-[min(580px,90%)] max-h-none flex-col gap-0 overflow-clip bg-background p-0 sm:flex-row',
          hasTasks ? 'max-w-220' : 'max-w-150',
        )}
      >
        <DialogTitle className="sr-only">Scheduled tasks</DialogTitle>
        <TasksScreen onClose={() => onOpenChange(false)} onRunShown={goToConversation} />
      </DialogContent>
    </Dialog>
  );
}
