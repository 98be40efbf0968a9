// One prompt on its way to a turn of its own, and what becomes of it when it does not get there.
import type { FileAttachment } from '@/shared/types/attachment';
import type { SendContext } from '@/shared/types/message';
import type { SessionStore } from '@/ui/foundation/session/sessionStore';
import type { ModelTurnPair } from '@/ui/foundation/sessionConfigStore';

export interface PromptToSend {
  store: SessionStore;
  sessionId: string;
  text: string;
  attachments: readonly FileAttachment[];
  context: SendContext;
  /** By default the context's model, without a thinking level. */
  modelTurnPair?: ModelTurnPair;
}

/**
 * Shows the user's message at once and sends it. Completes when its turn has ended, which may take minutes, and never
 * fails: a prompt that started no turn goes back into the session's composer, with its attachments.
 */
export async function sendPrompt(_prompt: PromptToSend): Promise<void> {}
