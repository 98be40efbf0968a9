// Tests the dialog with a main process that sends the changed list before its reply, like the real one.
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ScheduledTask, ScheduledTaskInput } from '@/shared/types/scheduledTask';
import { route } from '@/ui/foundation/eventDispatcher';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { useScheduledTasksStore } from '@/ui/foundation/stores/scheduledTasksStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
// Import the lazy-loaded dialog here, so that no test has to wait for it.
import './ScheduledTasksDialog';
import { ScheduledTasksEntry } from './ScheduledTasksEntry';
import { useTasksDialogStore } from './tasksDialogStore';

const main = vi.hoisted(() => ({
  getConfig: vi.fn(),
  onMessage: vi.fn(),
  listScheduledTasks: vi.fn(),
  createScheduledTask: vi.fn(),
  updateScheduledTask: vi.fn(),
  deleteScheduledTask: vi.fn(),
  runScheduledTaskNow: vi.fn(),
  openSession: vi.fn(),
}));
vi.mock('@/ui/foundation/ipc', () => ({ ipc: main }));

let tasks: ScheduledTask[];
function change(next: ScheduledTask[]): void {
  tasks = next;
  route({ type: 'scheduledTasksChanged', tasks });
}
const stored = (id: string, input: Partial<ScheduledTaskInput> = {}): ScheduledTask => ({
  id,
  name: id,
  instructions: 'Go',
  target: { kind: 'chat' },
  schedule: { frequency: 'manual' },
  permissionMode: 'auto',
  model: 'default',
  retentionDays: 7,
  enabled: true,
  lastHandledOccurrence: null,
  createdAt: 0,
  updatedAt: 0,
  ...input,
});

beforeEach(() => {
  vi.resetAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  useScheduledTasksStore.setState(useScheduledTasksStore.getInitialState());
  useTasksDialogStore.setState(useTasksDialogStore.getInitialState());
  tasks = [];
  main.getConfig.mockResolvedValue({});
  main.onMessage.mockReturnValue(() => {});
  main.listScheduledTasks.mockImplementation(async () => tasks);
  main.createScheduledTask.mockImplementation(async (input: ScheduledTaskInput) => {
    const task = stored(`new ${tasks.length}`, input);
    change([...tasks, task]);
    return task;
  });
  main.deleteScheduledTask.mockImplementation(async (id: string) => change(tasks.filter((task) => task.id !== id)));
  main.runScheduledTaskNow.mockResolvedValue({ sessionId: 'run' });
});
afterEach(cleanup);

const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });
const press = (name: string, detail = 1) => act(async () => void fireEvent.click(button(name), { detail }));
const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label);
const type = (label: string, value: string) => fireEvent.change(field(label), { target: { value } });
const isOpen = () => screen.queryByRole('dialog') !== null;
const listed = () => screen.queryByRole('group', { name: 'Tasks' })?.children.length ?? 0;

async function open(): Promise<void> {
  await press('Scheduled tasks');
  await screen.findByRole('heading', { level: 3 });
}
async function closeByKey(): Promise<void> {
  await act(async () => void fireEvent.keyDown(document.activeElement!, { key: 'Escape' }));
  expect(isOpen()).toBe(false);
}

it('keeps the text until it is saved or cancelled, and saves it only once', async () => {
  render(<ScheduledTasksEntry />);
  await open();
  type('Name', 'Briefing');
  expect(button('Save').disabled).toBe(true);
  type('Instructions', 'Read my mail');
  await closeByKey();
  await open();
  expect(field('Name').value).toBe('Briefing');

  main.createScheduledTask.mockRejectedValueOnce(new Error('full disk'));
  await press('Save');
  expect(screen.getByRole('alert').textContent).toBe('Could not save the task. Try again.');
  act(() => change([stored('from a chat')]));
  expect(field('Instructions').value).toBe('Read my mail');

  await act(async () => [1, 2].forEach((detail) => fireEvent.click(button('Save'), { detail })));
  expect(main.createScheduledTask).toHaveBeenCalledTimes(2);
  expect(screen.getByRole('heading', { level: 3 }).textContent).toBe('Briefing');
  expect(listed()).toBe(2);

  await press('Edit');
  type('Name', 'Never mind');
  await press('Cancel');
  await press('Edit');
  expect(field('Name').value).toBe('Briefing');
});

it('does not undo what a chat has changed in the task meanwhile, and keeps all text if the chat deletes it', async () => {
  const daily = (time: string) => stored('briefing', { schedule: { frequency: 'daily', time } });
  tasks = [daily('09:00')];
  render(<ScheduledTasksEntry />);
  await open();
  await press('Edit');
  type('Name', 'Morning briefing');
  await closeByKey();
  act(() => change([daily('07:30')]));
  await open();
  main.updateScheduledTask.mockRejectedValue(new Error('full disk'));
  await press('Save');
  const schedule = { frequency: 'daily', time: '07:30' };
  expect(main.updateScheduledTask.mock.lastCall).toMatchObject([{ name: 'Morning briefing', schedule }]);
  type('Name', 'Briefing');
  act(() => change([]));
  expect([field('Name').value, field('Instructions').value]).toEqual(['Briefing', 'Go']);
});

it('accepts only numbers and days that are possible in a schedule', async () => {
  render(<ScheduledTasksEntry />);
  await open();
  for (const [frequency, label, typed, taken] of [
    ['Hourly', 'Minute past the hour', '75', '59'],
    ['Monthly', 'Day of month', '2.6', '3'],
  ] as const) {
    await press(frequency);
    for (const value of [typed, '']) {
      type(label, value);
      expect(field(label).value).toBe(value);
      fireEvent.blur(field(label));
      expect(field(label).value).toBe(taken);
    }
  }
  await press('Weekly');
  await press('Mo');
  await press('We');
  await press('Mo');
  await press('We');
  expect(['Mo', 'We'].map((day) => button(day).getAttribute('aria-pressed'))).toEqual(['false', 'true']);
});

it('deletes a single task on a double click, and then shows the next task or the form', async () => {
  tasks = [stored('a'), stored('b')];
  render(<ScheduledTasksEntry />);
  await open();
  await press('Delete');
  await press('Delete', 2);
  expect(tasks.map(({ id }) => id)).toEqual(['b']);
  await press('Delete');
  screen.getByRole('heading', { name: 'New task' });
  await press('Cancel');
  expect(isOpen()).toBe(false);
});

it('opens a run in the chat mode, even from the code mode, and says what failed', async () => {
  tasks = [stored('a')];
  useUiStore.getState().setActiveAppMode('code');
  render(<ScheduledTasksEntry />);
  await open();
  main.runScheduledTaskNow.mockRejectedValueOnce(new Error('no disk'));
  await press('Run now');
  expect(screen.getByRole('alert').textContent).toBe('Could not start the run. Try again.');
  expect(useUiStore.getState().activeAppMode).toBe('code');

  main.openSession.mockRejectedValueOnce(new Error('gone'));
  await press('Run now');
  expect(button('Starting…').disabled).toBe(true);
  const alert = await screen.findByRole('alert');
  expect(alert.textContent).toBe('The run started, but its chat could not be opened.');

  await press('Run now');
  expect(isOpen()).toBe(false);
  expect(useUiStore.getState().activeAppMode).toBe('chat');
  expect(useChatStore.getState().activeSessionId).toBe('run');
});
