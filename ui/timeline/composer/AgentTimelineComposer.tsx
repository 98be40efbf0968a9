// The composer below a conversation, bound to the session on screen.
import { memo, useCallback, useEffect, useMemo, useRef } from 'react';
import { useShallow } from 'zustand/shallow';
import {
  COMPOSER_GESTURE_BINDINGS,
  type ComposerGestureBinding,
  DEFAULT_COMPOSER_GESTURE,
} from '@/shared/constants/preferences';
import type { PermissionMode } from '@/shared/types/session';
import { useHasLocalFiles, useOpenFile } from '@/ui/components/workspace/openFile';
import { attachFiles } from '@/ui/composer/attachFiles';
import { useAvailableCommands } from '@/ui/composer/availableCommands';
import { Composer } from '@/ui/composer/Composer';
import type { RichEditorHandle } from '@/ui/composer/editor/RichEditor';
import { type ModeDefaults, resolveComposerGesture, resolveModeDefaults } from '@/ui/foundation/configDefaults';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useAgentTabStore } from '@/ui/foundation/panel/agentTabStore';
import { useSessionScope, useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { isTurnLive } from '@/ui/foundation/session/sessionRecord';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { showToast } from '@/ui/foundation/toast';
import { useConfig } from '@/ui/foundation/useConfig';
import { isNextRequestAwaited } from '../controls/RequestCard';
import { makeAttachHandler } from './attachFile';
import { useRunningBackgroundTasks } from './BackgroundTasks';
import { useCompactionControl } from './compactionControl';
import { stopWaitingForModel } from './modelSync';
import { changeModel, changePermissionMode, changeThinkingLevel, selectNextTurn } from './nextTurn';
import { ReadOnlyAgentTimelineComposer, type ReadOnlyComposerProps } from './ReadOnlyAgentTimelineComposer';
import { routeComposerAction, type ComposerRoute } from './routeComposerAction';
import { TimelineComposerHeader } from './TimelineComposerHeader';
import { useMentionPaths } from './useMentionPaths';

interface ActiveComposerProps {
  placeholder?: string;
}

interface AgentTimelineComposerProps extends ActiveComposerProps {
  /** For a conversation that can only be read. */
  readOnly?: ReadOnlyComposerProps;
}

export const AgentTimelineComposer = memo(function AgentTimelineComposer({
  placeholder,
  readOnly,
}: AgentTimelineComposerProps) {
  return readOnly ? (
    <ReadOnlyAgentTimelineComposer {...readOnly} />
  ) : (
    <ActiveAgentTimelineComposer placeholder={placeholder} />
  );
});

function ActiveAgentTimelineComposer({ placeholder }: ActiveComposerProps) {
  const sessionId = useSessionStore((state) => state.activeSessionId);
  const scope = useSessionScope();
  const { config, codeDefaults, chatDefaults } = useConfig();
  const defaults = useMemo(
    () => resolveModeDefaults(scope, codeDefaults, chatDefaults),
    [scope, codeDefaults, chatDefaults],
  );
  if (!sessionId) return null;
  const keyBinding =
    COMPOSER_GESTURE_BINDINGS[resolveComposerGesture(config)] ?? COMPOSER_GESTURE_BINDINGS[DEFAULT_COMPOSER_GESTURE];
  // The key gives each session a text field of its own, so that undo never brings back another session's text.
  return (
    <SessionComposer
      key={sessionId}
      sessionId={sessionId}
      defaults={defaults}
      keyBinding={keyBinding}
      placeholder={placeholder}
    />
  );
}

interface SessionComposerProps extends ActiveComposerProps {
  sessionId: string;
  defaults: ModeDefaults;
  keyBinding: ComposerGestureBinding;
}

function SessionComposer({ sessionId, defaults, keyBinding, placeholder }: SessionComposerProps) {
  const store = useSessionStoreRef();
  const scope = useSessionScope();
  const route = useMemo(
    (): ComposerRoute => ({ store, sessionId, scope, defaults }),
    [store, sessionId, scope, defaults],
  );
  const session = useSessionStore(
    useShallow(({ sessions }) => {
      const shown = sessions[sessionId];
      return {
        draft: shown?.draft,
        attachments: shown?.attachments,
        hasQueue: shown !== undefined && shown.queuedMessages.length > 0,
        usage: shown?.usage,
        streamPhase: shown?.streamPhase,
        // True from the moment of sending, so that the user can stop a turn that is still starting.
        isLive: shown !== undefined && isTurnLive(shown),
        approval: shown?.pendingApproval,
        question: shown?.pendingElicitation,
        error: shown?.error,
      };
    }),
  );
  const steeringSupported = useSessionConfigStore((state) => state.steeringSupported);
  const { modelId, thinkingLevel, permissionMode, isPending } = useSessionConfigStore(
    useShallow((state) => selectNextTurn(state, route)),
  );
  const modelTurnPair = useMemo(() => ({ modelId, thinkingLevel }), [modelId, thinkingLevel]);
  const { compactCommandInjected, ...commands } = useAvailableCommands({ sessionId });
  const compaction = useCompactionControl(sessionId);
  const backgroundTasks = useRunningBackgroundTasks(sessionId);

  const handlers = useMemo(
    () => ({
      onChange: (text: string) => store.getState().setDraft(sessionId, text),
      onSubmit: () => routeComposerAction(route, 'queue'),
      onSteer: () => routeComposerAction(route, 'steer'),
      onAbort() {
        const { sessions, stopFirstPrompt, applyEvent } = store.getState();
        stopWaitingForModel(sessionId);
        stopFirstPrompt(sessionId);
        // If the turn has just ended, this keeps the next queued prompt from being sent.
        if (sessions[sessionId]?.streamPhase === 'streaming') applyEvent({ type: 'streamCancelling', sessionId });
        ipc.abort(sessionId).catch((error: unknown) => showToast('error', errorMessage(error)));
      },
      onModelChange: (id: string) => changeModel(route, id),
      onModelThinkingChange: (id: string, level: string) => changeThinkingLevel(route, id, level),
      onPermissionModeChange: (mode: string) => changePermissionMode(route, mode as PermissionMode),
      onAttachFiles: (files: readonly File[]) => attachFiles(store, sessionId, files, makeAttachHandler(sessionId)),
      onRemoveAttachment: (key: string) => store.getState().removeAttachment(sessionId, key),
    }),
    [store, sessionId, route],
  );

  const paths = useMentionPaths();
  const openFile = useOpenFile(paths.fileSearchCwd);
  const hasLocalFiles = useHasLocalFiles();

  const subagentRequests = useSubagentStore(
    (state) => state.pendingApprovals.length + state.pendingElicitations.length,
  );
  const agentTabs = useAgentTabStore((state) => state.getTabs(sessionId));
  const editor = useRef<RichEditorHandle>(null);
  const focusEditor = useCallback(() => editor.current?.focus(), []);
  useEffect(() => {
    // A user who opened the chat with the pointer can type immediately. A keyboard user's focus stays where it is.
    if (!document.activeElement?.matches(':focus-visible')) focusEditor();
  }, [focusEditor]);
  useEffect(() => {
    // The focused element has disappeared: an answered request, the stop button, a dismissed error or a subagent's tab.
    const isLost = document.activeElement === document.body && document.getSelection()?.isCollapsed !== false;
    if (isLost && !isNextRequestAwaited()) focusEditor();
  }, [focusEditor, session.isLive, session.approval, session.question, subagentRequests, session.error, agentTabs]);

  return (
    <Composer
      scope={scope}
      sessionId={sessionId}
      editorRef={editor}
      placeholder={placeholder}
      compact
      draftKey={sessionId}
      value={session.draft}
      {...handlers}
      {...commands}
      onCompactCommand={compactCommandInjected ? compaction.onCompact : undefined}
      canSubmit={session.streamPhase !== 'cancelling'}
      isStreaming={session.isLive}
      queueing={compaction.inFlight}
      steeringSupported={steeringSupported && session.streamPhase === 'streaming'}
      keyBinding={keyBinding}
      model={modelId}
      modelTurnPair={modelTurnPair}
      isModelTurnPending={isPending}
      permissionMode={permissionMode}
      attachments={session.attachments}
      {...paths}
      onFileChipClick={hasLocalFiles ? openFile : undefined}
      contextUsage={session.usage}
      contextCompaction={compaction}
      showContextGauge
      header={
        (session.hasQueue || backgroundTasks.length > 0) && (
          <TimelineComposerHeader sessionId={sessionId} backgroundTasks={backgroundTasks} onTaken={focusEditor} />
        )
      }
    />
  );
}
