// Lists the commands that are still running after their turn has ended, above the composer's text.
import { useMemo } from 'react';
import { shallow } from 'zustand/shallow';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { counted } from '@/shared/utils/plural';
import { elapsedSecondsFrom, formatDuration } from '@/ui/foundation/kit/time';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { runningBackgroundTasks, type BackgroundTask } from '@/ui/foundation/session/toolCallEvents';
import type { SessionStoreValues, SessionViewState } from '@/ui/foundation/session/types';
import { TICK_INTERVAL_MS, useCounter } from '../controls/useCounter';
import { HeaderList } from './HeaderList';

/** Searches the tool calls only when one has changed, and returns the same list while it is equal. */
function makeTasksSelector(sessionId: string) {
  let seen: SessionViewState['toolCalls'] | undefined;
  let tasks: readonly BackgroundTask[] = [];
  return (state: SessionStoreValues) => {
    const calls = state.sessions[sessionId]?.toolCalls;
    if (calls === seen) return tasks;
    seen = calls;
    const next = runningBackgroundTasks(state, sessionId);
    if (next.length !== tasks.length || next.some((task, index) => !shallow(task, tasks[index]))) tasks = next;
    return tasks;
  };
}

export const useRunningBackgroundTasks = (sessionId: string): readonly BackgroundTask[] =>
  useSessionStore(useMemo(() => makeTasksSelector(sessionId), [sessionId]));

interface TasksProps {
  tasks: readonly BackgroundTask[];
}

export const BackgroundTasksIndicator = ({ tasks }: TasksProps) =>
  tasks.length > 0 && (
    <HeaderList summary={`${counted(tasks.length, 'background task')} running`} label="Background tasks">
      <TaskRows tasks={tasks} />
    </HeaderList>
  );

function TaskRows({ tasks }: TasksProps) {
  useCounter(TICK_INTERVAL_MS);
  return tasks.map(({ toolCallId, command, createdAt }) => (
    <li key={toolCallId} className="flex h-7 items-center gap-3 px-2">
      <span title={showInvisibleCharacters(command)} className="min-w-0 flex-1 truncate font-mono text-xs">
        {showInvisibleCharacters(command)}
      </span>
      <span className="shrink-0 text-xs text-muted-foreground">
        {createdAt === undefined ? '—' : formatDuration(elapsedSecondsFrom(createdAt))}
      </span>
    </li>
  ));
}
