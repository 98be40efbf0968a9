// The conversation of a code session in its current interface: the chat, or the agent's own terminal interface.
// The user can switch between them at any time.
import { CircleAlert, Sparkles, SquareTerminal } from 'lucide-react';
import { lazy, Suspense } from 'react';
import type { CodeMode, SessionMeta } from '@/shared/types/session';
import { cliPtyKey } from '@/shared/utils/ptyKeys';
import { useGoToConversation } from '@/ui/foundation/exitToConversation';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { Button } from '@/ui/foundation/kit/Button';
import { ConfirmDialog } from '@/ui/foundation/kit/ConfirmDialog';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { useAgentTabStore } from '@/ui/foundation/panel/agentTabStore';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';
import { WorkPanelExpandButton } from '@/ui/panels/collapseButtons';
import { StartingConversationPlaceholder, useIsStartingConversation } from '@/ui/timeline/StartingConversation';
import { AgentTabs } from '@/ui/timeline/subagents/AgentTabs';
import { AgentPane, AgentTimelineView } from '../sessions/conversation';
import { type InterfaceSwitch, useInterfaceSwitch } from './useInterfaceSwitch';

const TerminalTab = lazy(() =>
  import('@/ui/panels/terminal/TerminalTab').then(({ TerminalTab: component }) => ({ default: component })),
);

const STOPS_PROMPT =
  "If your prompt or a background task is still in progress, switching now will stop it - you'll need to re-send it.";

const COPY = {
  cli: {
    title: 'Switch to Vexel TUI',
    description: 'This moves your session from chat to the terminal, running the same agent.',
    alert: STOPS_PROMPT,
    confirmLabel: 'Switch to TUI',
  },
  chat: {
    title: 'Switch to Chat UI',
    description:
      "UI chat gives you a visual view of the same agent, but some TUI-only features (like /commands) aren't available yet, and you may encounter rough edges.",
    alert: STOPS_PROMPT,
    confirmLabel: 'Switch to UI',
  },
} as const satisfies Record<CodeMode, object>;

interface PanelProps {
  session: SessionMeta;
}

export function CodeChatPanel({ session }: PanelProps) {
  const { codeMode } = session;
  const change = useInterfaceSwitch(session);
  const { goToConversation, onCloseAutoFocus } = useGoToConversation(change.confirm);
  return (
    <main className="flex h-full min-w-0 flex-col">
      <CodeModeHeader session={session} isBusy={change.isBusy} onSwitch={change.request} />
      <AgentPane sessionId={session.id}>
        {!change.isWaiting && codeMode === 'chat' && <Chat session={session} />}
        {!change.isWaiting && codeMode === 'cli' && <AgentTerminal session={session} />}
        {change.isWaiting && (change.error ? <ChatHandoffError {...change} /> : <LoadingScreen codeMode={codeMode} />)}
      </AgentPane>
      <ConfirmDialog
        open={change.unconfirmed !== undefined}
        {...COPY[change.unconfirmed ?? (codeMode === 'cli' ? 'chat' : 'cli')]}
        onConfirm={goToConversation}
        onCancel={change.cancel}
        onCloseAutoFocus={onCloseAutoFocus}
      />
    </main>
  );
}

interface HeaderProps extends PanelProps {
  isBusy: boolean;
  onSwitch: (to: CodeMode) => void;
}

function CodeModeHeader({ session: { id, codeMode, environment }, isBusy, onSwitch }: HeaderProps) {
  const isPanelFolded = useWorkPanelStore((state) => state.isCollapsed(id));
  const agentTabs = useAgentTabStore((state) => state.getTabs(id));
  const isChat = codeMode === 'chat';
  const onClick = () => {
    // Return to the session's own tab: a subagent's tab would hide the new interface.
    useAgentTabStore.getState().setActiveTab(id, '');
    onSwitch(isChat ? 'cli' : 'chat');
  };
  return (
    <div className="flex h-[39px] shrink-0 items-center gap-1 border-b pr-1.5 pl-4 text-muted-foreground">
      <div className="-ml-2 min-w-0 flex-1">
        {agentTabs.instances.length > 0 ? (
          <AgentTabs tabKey={id} tabs={agentTabs} />
        ) : (
          <div className="truncate pl-2">{isChat ? 'Chat UI' : 'Vexel TUI'}</div>
        )}
      </div>
      {environment.kind === 'local' && (
        <Button
          variant="ghost"
          size="sm"
          disabled={isBusy}
          onClick={onClick}
          className="font-normal text-muted-foreground hover:text-foreground"
        >
          {isChat ? <SquareTerminal aria-hidden /> : <Sparkles aria-hidden />}
          {isChat ? 'Switch to TUI' : 'Switch to UI'}
        </Button>
      )}
      {isPanelFolded && <WorkPanelExpandButton sessionId={id} />}
    </div>
  );
}

function Chat({ session }: PanelProps) {
  const isStarting = useIsStartingConversation(session);
  return (
    <AgentTimelineView
      pinUserMessages
      notice={isStarting && <StartingConversationPlaceholder sessionId={session.id} />}
    />
  );
}

const AgentTerminal = ({ session: { id, model, permissionMode } }: PanelProps) => (
  <Suspense fallback={<LoadingScreen codeMode="cli" />}>
    <div className="flex min-h-0 flex-1">
      <TerminalTab sessionId={id} ptyKey={cliPtyKey(id)} defaultModel={model} defaultPermissionMode={permissionMode} />
    </div>
  </Suspense>
);

const LoadingScreen = ({ codeMode }: { codeMode: CodeMode }) => (
  <PaneNotice isDelayed>{codeMode === 'cli' ? 'Starting TUI…' : 'Connecting to chat…'}</PaneNotice>
);

const ChatHandoffError = ({ error, dismiss, retry }: Pick<InterfaceSwitch, 'error' | 'dismiss' | 'retry'>) => (
  <div className="flex flex-1 flex-col items-center justify-center gap-3 p-6">
    <Alert variant="destructive" className="max-w-120">
      <CircleAlert aria-hidden />
      <AlertDescription>{error}</AlertDescription>
    </Alert>
    <div className="flex gap-2">
      <Button variant="outline" onClick={dismiss}>
        Dismiss
      </Button>
      <Button onClick={retry}>Retry</Button>
    </div>
  </div>
);
