// The form for creating or editing a task.
import type { FormEvent } from 'react';
import { type ScheduledTask, TASK_MODEL_DEFAULT } from '@/shared/types/scheduledTask';
import { isPermissionMode } from '@/shared/types/session';
import { loggableError } from '@/ui/foundation/errorMessage';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { FIELD } from '@/ui/foundation/kit/menuClasses';
import { SelectMenu } from '@/ui/foundation/kit/SelectMenu';
import { useScheduledTasksStore } from '@/ui/foundation/stores/scheduledTasksStore';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { SettingsField } from '@/ui/settings/layout';
import { PanelBody, PanelFooter, PanelHeader } from './panelLayout';
import { ScheduleControls } from './ScheduleControls';
import { draftToInput, EMPTY_DRAFT, type TaskDraft, taskToDraft } from './taskDraft';
import { defaultModelLabel } from './taskLabels';
import { dropDraft, keepDraft, showProblem, useTasksDialogStore } from './tasksDialogStore';

interface TaskFormPanelProps {
  /** Undefined for a new task. */
  task?: ScheduledTask | undefined;
  /**
   * The id under which the draft is stored. It doesn't change if the edited task is deleted, and the form then creates
   * a new task instead.
   */
  draftId?: string | undefined;
  /** The default model of new chats. */
  defaultModelId: string;
  onSaved(task: ScheduledTask): void;
  onCancel(): void;
}

type SelectsProps = { draft: TaskDraft; defaultModelId: string; set(fields: Partial<TaskDraft>): void };

function AgentSelects({ draft, defaultModelId, set }: SelectsProps) {
  const { chatModels, permissionModes, hasReceived } = useSessionConfigStore((state) => state.capabilitiesState);
  const models = chatModels.map(({ modelId, name, description }) => ({ id: modelId, label: name, description }));
  const { model } = draft;
  if (model && !models.some(({ id }) => id === model)) {
    const label = model === TASK_MODEL_DEFAULT ? defaultModelLabel(defaultModelId, chatModels) : model;
    models.push({ id: model, label, description: undefined });
  }
  return (
    <div className="grid grid-cols-1 gap-3 @sm:grid-cols-2">
      <SettingsField label="Model">
        <SelectMenu
          ariaLabel="Model"
          options={models}
          value={model ?? defaultModelId}
          onChange={(id) => set({ model: id })}
          disabled={!hasReceived}
          placeholder={hasReceived ? 'Select…' : 'Loading models…'}
        />
      </SettingsField>
      <SettingsField label="Permissions">
        <SelectMenu
          ariaLabel="Permissions"
          options={permissionModes.map(({ id, name, description }) => ({ id, label: name, description }))}
          value={draft.permissionMode}
          onChange={(id) => isPermissionMode(id) && set({ permissionMode: id })}
          disabled={!hasReceived}
          placeholder={hasReceived ? 'Select…' : 'Loading modes…'}
        />
      </SettingsField>
    </div>
  );
}

export function TaskFormPanel({ task, draftId, defaultModelId, onSaved, onCancel }: TaskFormPanelProps) {
  const kept = useTasksDialogStore((state) => state.drafts[draftId ?? '']);
  const problem = useTasksDialogStore((state) => state.problem);
  const saving = useTasksDialogStore((state) => state.saving);
  const edits = kept?.edits ?? kept;
  // The agent of a chat may have changed the task since the user began to edit it. Saving must not undo that.
  const draft: TaskDraft = { ...(task ? taskToDraft(task) : (kept ?? EMPTY_DRAFT)), ...edits };
  const set = (fields: Partial<TaskDraft>) =>
    keepDraft(draftId, { ...draft, ...fields, edits: { ...edits, ...fields } });
  const isComplete = draft.name.trim() !== '' && draft.instructions.trim() !== '';

  async function save(event: FormEvent) {
    event.preventDefault();
    if (saving || !isComplete) return;
    const { panel } = useTasksDialogStore.getState();
    const { createTask, updateTask } = useScheduledTasksStore.getState();
    const input = draftToInput(draft, defaultModelId, task);
    useTasksDialogStore.setState({ saving: true, problem: undefined });
    try {
      const saved = await (task ? updateTask({ ...input, id: task.id }) : createTask(input));
      dropDraft(draftId);
      if (useTasksDialogStore.getState().panel === panel) onSaved(saved);
    } catch (error) {
      console.error('[scheduledTasks] save failed:', loggableError(error));
      showProblem(panel, 'change', 'Could not save the task. Try again.');
    } finally {
      useTasksDialogStore.setState({ saving: false });
    }
  }

  const title = task ? 'Edit task' : 'New task';
  return (
    <form aria-label={title} onSubmit={(event) => void save(event)} className="flex min-h-0 flex-1 flex-col">
      <PanelHeader>
        <h3 className="text-lg font-semibold">{title}</h3>
      </PanelHeader>
      <PanelBody>
        <SettingsField label="Name *">
          <input
            autoFocus
            type="text"
            aria-label="Name"
            aria-required
            autoComplete="off"
            placeholder="e.g. Daily briefing"
            value={draft.name}
            onChange={({ target }) => set({ name: target.value })}
            className={FIELD}
          />
        </SettingsField>
        <SettingsField label="Instructions *">
          <textarea
            rows={4}
            aria-label="Instructions"
            aria-required
            placeholder="What should the agent do on each run?"
            value={draft.instructions}
            onChange={({ target }) => set({ instructions: target.value })}
            className={cn(FIELD, 'block h-auto resize-none py-1.5')}
          />
        </SettingsField>
        <SettingsField label="Schedule">
          <ScheduleControls draft={draft} set={set} />
        </SettingsField>
        <AgentSelects draft={draft} defaultModelId={defaultModelId} set={set} />
      </PanelBody>
      <PanelFooter>
        {problem && (
          <p role="alert" className="min-w-40 flex-1 text-destructive">
            {problem.text}
          </p>
        )}
        <Button variant="outline" className="ml-auto" onClick={onCancel}>
          Cancel
        </Button>
        {/* "Edit" is in the same place, so the second click of a double click on it must not save. */}
        <Button
          type="submit"
          disabled={!isComplete}
          busy={saving}
          onClick={(event) => event.detail > 1 && event.preventDefault()}
        >
          Save
        </Button>
      </PanelFooter>
    </form>
  );
}
