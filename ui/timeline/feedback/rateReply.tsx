// Sends a rating to the agent and tells the user whether it was saved.
import { CircleCheck } from 'lucide-react';
import { toast } from 'sonner';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { ToastCard, ToastCardBody } from '@/ui/foundation/kit/ToastCard';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import type { Sentiment } from '@/ui/foundation/session/types';

/** The fixed id makes a new toast replace one that is still visible. */
const THANKS_TOAST_ID = 'feedback-thanks-toast';
const THANKS_DURATION = 8000;
const ERROR_TOAST_TEXT = "We couldn't save your feedback. Please try again.";

function showFeedbackThanksToast(): void {
  toast.custom(
    () => (
      <ToastCard variant="success" onClose={() => toast.dismiss(THANKS_TOAST_ID)}>
        <ToastCardBody icon={<CircleCheck className="text-success" />} title="Thanks, feedback received!" />
      </ToastCard>
    ),
    { id: THANKS_TOAST_ID, duration: THANKS_DURATION },
  );
}

/** Rates a message of the session on screen. Returns false if the rating was not saved. */
export async function rateReply(
  store: ModeSessionStore,
  messageId: string,
  sentiment: Sentiment,
  reason: string | undefined,
): Promise<boolean> {
  const { activeSessionId, setRatedSentiment } = store.getState();
  if (!activeSessionId) return false;
  try {
    await ipc.submitFeedback(activeSessionId, sentiment, reason);
  } catch (error) {
    console.error('[feedback] failed to save rating:', loggableError(error));
    toast.error(ERROR_TOAST_TEXT, { id: ERROR_TOAST_TEXT });
    return false;
  }
  toast.dismiss(ERROR_TOAST_TEXT);
  setRatedSentiment(activeSessionId, messageId, sentiment);
  showFeedbackThanksToast();
  return true;
}
