// The agent's task list for one session: a header with the current task, and the whole list on demand.
import { Check, Circle, ListChecks } from 'lucide-react';
import { memo, useEffect, useState } from 'react';
import type { TodoStatus } from '@/shared/tools/toolNames';
import type { TodoItem } from '@/shared/types/transcript';
import { cn } from '@/ui/foundation/kit/cn';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { AnimatedCollapse } from './controls/AnimatedCollapse';
import { FoldChevron } from './controls/FoldChevron';
import { fadedEdges, useScrollShadow } from './layout/useScrollShadow';

export interface TodosPanelProps {
  /** Defaults to the session on screen. */
  sessionId?: string;
  /** Overrides the session's own setting. */
  collapsed?: boolean;
  /** Receives the new state on a click, instead of the session's own setting. */
  onCollapsedChange?: (collapsed: boolean) => void;
}

type Todos = readonly TodoItem[];

/** The task in progress, or else the next one. */
export const currentTodo = (todos: Todos): TodoItem | undefined =>
  todos.find(({ status }) => status === 'in_progress') ??
  todos.find(({ status }) => status !== 'completed') ??
  todos.at(-1);

export const todoLabel = ({ status, activeForm, content }: TodoItem): string =>
  (status === 'in_progress' && activeForm) || content;

/** Items without an id are identified by their position and text. */
const rowKey = ({ id, content }: TodoItem, index: number): string =>
  id === undefined ? `${index}-${content}` : `id-${id}`;

const COMPLETE_LINGER_MS = 2000;
const FADE_OUT_MS = 300;
const FADE_UNMOUNT_GRACE_MS = 100;

/** Fades the list out shortly after its last task is done. A list that was complete from the start is never shown. */
function useAllCompleteFade(isDone: boolean): 'shown' | 'fading' | 'gone' {
  const [sawWork, setSawWork] = useState(!isDone);
  const [phase, setPhase] = useState<'shown' | 'fading' | 'gone'>('shown');
  if (!isDone && !sawWork) setSawWork(true);
  if (!isDone && phase !== 'shown') setPhase('shown');

  useEffect(() => {
    if (!isDone) return undefined;
    const fade = setTimeout(() => setPhase('fading'), COMPLETE_LINGER_MS);
    const leave = setTimeout(() => setPhase('gone'), COMPLETE_LINGER_MS + FADE_OUT_MS + FADE_UNMOUNT_GRACE_MS);
    return () => {
      clearTimeout(fade);
      clearTimeout(leave);
    };
  }, [isDone]);
  return sawWork ? phase : 'gone';
}

/** True after a task is completed for the first time, which animates its check mark. Completing it again doesn't. */
function useCompletionPop(status: TodoStatus): boolean {
  const [seen, setSeen] = useState({ status, completions: 0 });
  if (seen.status !== status) setSeen({ status, completions: seen.completions + (status === 'completed' ? 1 : 0) });
  return seen.completions === 1;
}

export const TodosPanel = memo(function TodosPanel({ sessionId, ...props }: TodosPanelProps) {
  const shownId = useSessionStore((state) => sessionId ?? state.activeSessionId);
  const todos = useSessionStore((state) => state.sessions[shownId ?? '']?.todos);
  return shownId && todos?.length ? <Panel key={shownId} sessionId={shownId} todos={todos} {...props} /> : null;
});

interface PanelProps extends TodosPanelProps {
  sessionId: string;
  todos: Todos;
}

function Panel({ sessionId, todos, collapsed: givenCollapsed, onCollapsedChange }: PanelProps) {
  const store = useSessionStoreRef();
  const storedCollapsed = useSessionStore((state) => state.sessions[sessionId]?.todosCollapsed ?? true);
  const running = useSessionStore((state) => state.sessions[sessionId]?.streamPhase === 'streaming');
  const isDone = todos.every(({ status }) => status === 'completed');
  const phase = useAllCompleteFade(isDone);
  const { ref, state } = useScrollShadow<HTMLUListElement>();

  if (phase === 'gone') return null;
  const collapsed = givenCollapsed ?? storedCollapsed;
  const open = !collapsed && !isDone;
  const toggle = () => {
    if (onCollapsedChange) onCollapsedChange(!collapsed);
    else store.getState().setTodosCollapsed(sessionId, !collapsed);
  };

  return (
    <section
      className={cn(
        'animate-fade-in rounded-xl border bg-surface text-sm shadow-md transition-opacity duration-300',
        phase === 'fading' && 'pointer-events-none opacity-0',
      )}
    >
      {isDone ? (
        <div className={HEADER}>
          <TodosHeader todos={todos} />
        </div>
      ) : (
        <button
          type="button"
          aria-expanded={open}
          aria-label={open ? 'Collapse todos' : 'Expand todos'}
          onClick={toggle}
          className={HEADER}
        >
          <TodosHeader todos={todos} />
          <FoldChevron open={open} />
        </button>
      )}
      <AnimatedCollapse open={open}>
        <ul
          ref={ref}
          tabIndex={0}
          aria-label="Tasks"
          {...fadedEdges(state)}
          className="flex max-h-[min(16rem,40vh)] flex-col gap-2 overflow-y-auto rounded-lg px-4 pt-1 pb-3"
        >
          {todos.map((item, index) => (
            <TodoRow key={rowKey(item, index)} item={item} running={running} />
          ))}
        </ul>
      </AnimatedCollapse>
    </section>
  );
}

const HEADER = 'flex w-full items-center gap-2 rounded-xl px-4 py-2 text-left';

const DASHES: Readonly<Record<TodoStatus, string>> = {
  completed: 'bg-foreground',
  in_progress: 'bg-accent',
  pending: 'bg-border-emphasis',
  blocked: 'bg-border-emphasis',
};

function TodosHeader({ todos }: { todos: Todos }) {
  const current = currentTodo(todos);
  const done = todos.filter(({ status }) => status === 'completed').length;
  return (
    <>
      <ListChecks aria-hidden className="text-muted-foreground" />
      <span className="font-medium">Tasks</span>
      <span className="min-w-0 flex-1 truncate text-muted-foreground">{current && todoLabel(current)}</span>
      <span aria-hidden className="text-xs text-muted-foreground">{`${done}/${todos.length}`}</span>
      <span className="sr-only">{`${done} of ${todos.length} done`}</span>
      <span aria-hidden className="flex max-w-40 gap-0.5">
        {todos.map((item, index) => (
          <span
            key={rowKey(item, index)}
            data-status={item.status}
            className={cn('h-1 w-2 min-w-px shrink rounded-full transition-colors', DASHES[item.status])}
          />
        ))}
      </span>
    </>
  );
}

function TodoRow({ item, running }: { item: TodoItem; running: boolean }) {
  const { status } = item;
  const popping = useCompletionPop(status);
  return (
    <li data-status={status} className="flex items-start gap-2">
      <span className="grid h-5 place-items-center">
        <RowIcon status={status} running={running} popping={popping} />
      </span>
      <span
        className={cn(
          'min-w-0 wrap-anywhere text-muted-foreground',
          status === 'in_progress' && 'text-foreground',
          status === 'completed' && 'line-through opacity-70',
        )}
      >
        {todoLabel(item)}
      </span>
    </li>
  );
}

function RowIcon({ status, running, popping }: { status: TodoStatus; running: boolean; popping: boolean }) {
  if (status === 'completed')
    return <Check aria-hidden className={cn('size-3.5 text-success', popping && 'animate-pop-in')} />;
  if (status === 'in_progress' && running) return <Spinner size="sm" className="mx-px text-accent" />;
  return <Circle aria-hidden className="size-3.5 text-faint" />;
}
