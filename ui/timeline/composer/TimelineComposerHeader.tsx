// What goes on beside the conversation, across the top of its composer: the prompts that wait.
import { memo } from 'react';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { useSessionConfigStore } from '@/ui/foundation/sessionConfigStore';
import { QueuePill } from './QueuePill';
import { steerQueued } from './submitSteer';

interface TimelineComposerHeaderProps {
  sessionId: string;
  /** A prompt went back into the composer. */
  onEdited(): void;
}

/** Not drawn again while the user types. */
export const TimelineComposerHeader = memo(function TimelineComposerHeader({ sessionId, onEdited }: TimelineComposerHeaderProps) {
  const store = useSessionStoreRef();
  const queuedMessages = useSessionStore(({ sessions }) => sessions[sessionId]?.queuedMessages);
  const turnRunning = useSessionStore(({ sessions }) => sessions[sessionId]?.streamPhase === 'streaming');
  const canSteer = useSessionConfigStore((state) => state.steeringSupported);
  return (
    queuedMessages && (
      <QueuePill
        queuedMessages={queuedMessages}
        canSteer={canSteer}
        turnRunning={turnRunning}
        onSteer={(message) => steerQueued(store, sessionId, message)}
        onEdit={(message) => {
          store.getState().popQueuedMessageForEdit(sessionId, message.id);
          onEdited();
        }}
        onDelete={(message) => store.getState().deleteQueuedMessage(sessionId, message.id)}
      />
    )
  );
});
