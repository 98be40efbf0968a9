// A terminal in the window: a shell in the work panel, or the agent's terminal interface instead of a conversation.
import type { Terminal } from '@xterm/xterm';
import {
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type FocusEvent,
  type KeyboardEvent,
} from 'react';
import type { MainEvent } from '@/bridge/events';
import type { AgentStatus } from '@/shared/types/agentStatus';
import type { PermissionMode } from '@/shared/types/session';
import { cliPtyKey, isCliPtyKey } from '@/shared/utils/ptyKeys';
import { Alert } from '@/ui/foundation/kit/Alert';
import { Button } from '@/ui/foundation/kit/Button';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { openUrlInWorkPanel } from '@/ui/foundation/panel/openInWorkPanel';
import { useWorkPanelStoreApi } from '@/ui/foundation/panel/workPanelStores';
import { usePtyStore } from '@/ui/foundation/stores/ptyStore';
import { useMainEvents } from '@/ui/foundation/useMainEvents';
import { showTerminal } from './showTerminal';
import { LEAVE_HINT, typedText } from './terminalKeys';
import { createTerminalLifecycle, type TerminalTarget } from './terminalLifecycle';

const TYPE_HINT = 'Enter to type';

export interface TerminalTabProps {
  sessionId: string;
  /** `cliPtyKey` or `terminalPtyKey`. */
  ptyKey: string;
  target?: TerminalTarget;
  /** The session has no folder yet in which a shell could start. */
  waitsForFolder?: boolean;
  /** These two apply if the agent's interface has to be started. They don't change one that is already running. */
  defaultModel?: string;
  defaultPermissionMode?: PermissionMode;
  /** A new object each time the user opens or selects the terminal, which then receives the focus. */
  picked?: object;
}

function useAgentStatus(sessionId: string): AgentStatus['type'] | 'idle' {
  const [status, setStatus] = useState<AgentStatus['type'] | 'idle'>('idle');
  const onEvent = useCallback(
    (event: MainEvent) => {
      if (event.type === 'agentStatus' && event.sessionId === sessionId) setStatus(event.status.type);
    },
    [sessionId],
  );
  useMainEvents(onEvent);
  return status;
}

export function TerminalTab({
  sessionId,
  ptyKey: givenKey,
  target = 'local',
  waitsForFolder,
  defaultModel,
  defaultPermissionMode,
  picked,
}: TerminalTabProps) {
  const ptyKey = isCliPtyKey(givenKey) ? cliPtyKey(sessionId) : givenKey;
  const panel = useWorkPanelStoreApi();
  const waitForTarget = panel?.getState().persistTarget;
  const lifecycle = useMemo(
    () => createTerminalLifecycle(sessionId, ptyKey, target, waitForTarget),
    [sessionId, ptyKey, target, waitForTarget],
  );
  const [agent] = useState({ model: defaultModel, permissionMode: defaultPermissionMode });
  const [startsAnyway, setStartsAnyway] = useState(false);
  const isReady = !waitsForFolder || startsAnyway;
  const [error, setError] = useState<string | null>(null);
  const [retries, setRetries] = useState(0);
  const hasEnded = usePtyStore((state) => ptyKey in state.sessions);
  const agentStatus = useAgentStatus(sessionId);

  const frame = useRef<HTMLDivElement>(null);
  const container = useRef<HTMLDivElement>(null);
  const retryButton = useRef<HTMLButtonElement>(null);
  const [terminal, setTerminal] = useState<Terminal | null>(null);
  /** What the user has typed into the frame before the terminal was ready. */
  const typedEarly = useRef('');

  useEffect(() => {
    if (!isReady) return;
    const shown = new AbortController();
    void showTerminal(
      {
        container: container.current!,
        sessionId,
        ptyKey,
        lifecycle,
        agent,
        onReady: setTerminal,
        onError: setError,
        onLink: (url) => panel && openUrlInWorkPanel(panel.getState(), sessionId, url),
        onLeave: () => frame.current?.focus(),
      },
      shown.signal,
    );
    return () => {
      shown.abort();
      setTerminal(null);
    };
  }, [isReady, retries, sessionId, ptyKey, lifecycle, agent, panel]);

  // The frame receives the focus, and passes it to the terminal once that is ready, unless the user has moved on. These
  // are layout effects, so that no letter arrives in between.
  useLayoutEffect(() => {
    if (picked) frame.current?.focus();
  }, [picked]);
  useLayoutEffect(() => {
    // If nothing has the focus, the control that opened the conversation has disappeared, and the agent's interface
    // takes the focus. A shell beside the conversation doesn't, because the user answers the agent elsewhere.
    const isAwaited = lifecycle.kind === 'cli' && document.activeElement === document.body;
    if (isAwaited && terminal) frame.current?.focus();
    if (document.activeElement === frame.current) terminal?.focus();
  }, [terminal, picked, lifecycle]);

  useLayoutEffect(() => {
    if (terminal && typedEarly.current) terminal.input(typedEarly.current);
    typedEarly.current = '';
  }, [terminal]);

  // Nothing can be typed into a terminal that hasn't started, so the focus moves to "Retry".
  useEffect(() => {
    if (error !== null && frame.current?.contains(document.activeElement)) retryButton.current?.focus();
  }, [error]);

  /** Whether the terminal received the focus from the keyboard, and no key has been pressed since. */
  const [showsLeaveHint, setShowsLeaveHint] = useState(false);
  const onFocus = ({ target, currentTarget }: FocusEvent) => {
    if (target === currentTarget) setShowsLeaveHint(target.matches(':focus-visible'));
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget) return;
    if (terminal) {
      if (event.key !== 'Enter') return;
      terminal.focus();
    } else {
      const text = isReady ? typedText(event) : '';
      if (!text) return;
      typedEarly.current += text;
    }
    event.preventDefault();
  };

  return (
    <div
      ref={frame}
      role="group"
      aria-label="Terminal"
      aria-description={TYPE_HINT}
      tabIndex={0}
      onFocus={onFocus}
      onKeyDownCapture={() => setShowsLeaveHint(false)}
      onKeyDown={onKeyDown}
      data-takes-text={terminal ? undefined : ''}
      data-testid="terminal-tab"
      data-session-id={sessionId}
      data-agent-status={agentStatus}
      className="group relative min-h-0 flex-1 -outline-offset-2"
    >
      {isReady ? (
        <div ref={container} data-testid="terminal-container" className="absolute inset-0.5 overflow-hidden" />
      ) : (
        <PaneNotice data-testid="terminal-waiting">
          Waiting for cwd…
          <Button
            variant="outline"
            size="sm"
            testId="terminal-start-anyway"
            onClick={() => {
              setStartsAnyway(true);
              frame.current?.focus();
            }}
          >
            Start anyway
          </Button>
        </PaneNotice>
      )}
      {error !== null && (
        <div className="absolute inset-0 grid place-items-center bg-background p-6">
          <div className="flex max-w-md flex-col items-center gap-3">
            <Alert variant="destructive" data-testid="terminal-create-error" className="wrap-anywhere">
              {error}
            </Alert>
            <Button
              ref={retryButton}
              variant="outline"
              size="sm"
              testId="terminal-retry"
              onClick={() => {
                setError(null);
                setRetries(retries + 1);
                frame.current?.focus();
              }}
            >
              Retry
            </Button>
          </div>
        </div>
      )}
      <div className="pointer-events-none absolute right-4 bottom-2 z-20 text-xs text-muted-foreground *:rounded-md *:border *:bg-raised *:px-2 *:py-0.5">
        {error === null && hasEnded && (
          <p role="status" data-testid="terminal-exited-badge" className="group-focus-visible:hidden">
            process exited — type to restart
          </p>
        )}
        <p aria-hidden className="hidden group-focus-visible:block">
          {TYPE_HINT}, {LEAVE_HINT}
        </p>
        {showsLeaveHint && !hasEnded && (
          <p aria-hidden className="hidden group-has-[textarea:focus]:block">
            {LEAVE_HINT}
          </p>
        )}
      </div>
    </div>
  );
}
