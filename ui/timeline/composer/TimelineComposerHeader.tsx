// The lists at the top of a conversation's composer: background tasks and queued prompts.
import { memo } from 'react';
import type { QueuedMessage } from '@/shared/types/session';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import type { BackgroundTask } from '@/ui/foundation/session/toolCallEvents';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { BackgroundTasksIndicator } from './BackgroundTasks';
import { QueuePill } from './QueuePill';
import { steerQueued } from './submitSteer';

interface TimelineComposerHeaderProps {
  sessionId: string;
  backgroundTasks: readonly BackgroundTask[];
  /** Called when a prompt has left the queue, and the button that had the focus has disappeared with it. */
  onTaken(): void;
}

/** Memoised, so that typing doesn't render it again. */
export const TimelineComposerHeader = memo(function TimelineComposerHeader({
  sessionId,
  backgroundTasks,
  onTaken,
}: TimelineComposerHeaderProps) {
  const store = useSessionStoreRef();
  const queuedMessages = useSessionStore(({ sessions }) => sessions[sessionId]?.queuedMessages);
  const turnRunning = useSessionStore(({ sessions }) => sessions[sessionId]?.streamPhase === 'streaming');
  const canSteer = useSessionConfigStore((state) => state.steeringSupported);
  const { popQueuedMessageForEdit, deleteQueuedMessage } = store.getState();
  const then = (action: (message: QueuedMessage) => void) => (message: QueuedMessage) => {
    action(message);
    onTaken();
  };
  return (
    <>
      <BackgroundTasksIndicator tasks={backgroundTasks} />
      {queuedMessages && (
        <QueuePill
          queuedMessages={queuedMessages}
          canSteer={canSteer}
          turnRunning={turnRunning}
          onSteer={then((message) => steerQueued(store, sessionId, message))}
          onEdit={then(({ id }) => popQueuedMessageForEdit(sessionId, id))}
          onDelete={then(({ id }) => deleteQueuedMessage(sessionId, id))}
        />
      )}
    </>
  );
});
