// Stores what the user types, returns it to the next page, and follows prompts from their composer to their session.
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import { settledWithin } from '@/main/core/withDeadline';
import { containsPrompt } from '@/main/sessions/sessionRecord';
import { isSessionId } from '@/shared/types/session';
import { type UnsentPrompt, unsentPromptSchema } from '@/shared/types/unsentPrompt';
import { isInTerminal } from '@/shared/utils/sessions';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const log = createLogger('unsentHandlers');

const NOT_STARTED = 'The session could not be started. Your prompt is back in the composer.';

/** A disk that has stopped responding must not keep the drafts from the page. */
const WRITE_TIMEOUT_MS = 1000;

export function unsentHandlers(services: IpcServices): Handlers {
  const { unsentPrompts } = services;
  return {
    readUnsent: async () => {
      unsentPrompts.markRead();
      // After this reply, the page deletes the drafts that an earlier version stored there.
      await settledWithin(WRITE_TIMEOUT_MS, unsentPrompts.whenWritten());
      await returnSubmitted(services);
      return unsentPrompts.list().filter(({ isSubmitted }) => !isSubmitted);
    },
    keepUnsent: on(unsentPromptSchema, (prompt) => unsentPrompts.keep(prompt)),
    addStoredDraft: on(unsentPromptSchema, (draft) => unsentPrompts.addStoredDraft(draft)),
  };
}

/** Returns the prompts to their composers that the previous page had submitted, but that have not arrived anywhere. */
async function returnSubmitted(services: IpcServices): Promise<void> {
  const { emit, messageSender, sessionManager, sessionStore, unsentPrompts } = services;
  // The first one is put back last, because each comes before the text that is already in the composer.
  for (const prompt of unsentPrompts.list().toReversed()) {
    const { id, isSubmitted, sessionId } = prompt;
    if (!isSubmitted || messageSender.pendingPrompt(prompt.composer)?.messageId === id) continue;
    if (messageSender.steers.has(prompt.composer, prompt.text)) continue;
    const created = sessionId === undefined ? undefined : sessionStore.findMetaSync(sessionId);
    if (created && isInTerminal(created)) {
      // The agent receives the text when it starts. The attachments wait in the chat.
      unsentPrompts.putBack({ ...prompt, composer: created.id, text: '' });
      continue;
    }
    if (await isInSession(services, prompt)) {
      unsentPrompts.forget(id);
      continue;
    }
    // The sidebar lists only open chats, and this one may be so new that its tab was not stored.
    if (created?.scope === 'chat' && !sessionManager.findScopeForSessionId(created.id))
      sessionManager.activate(created);
    const composer = created?.id ?? prompt.composer;
    unsentPrompts.putBack({ ...prompt, composer });
    if (isSessionId(composer)) sessionStore.notePromptReturned(composer, id).catch(reportFailure);
    else emit({ type: 'notify', level: 'warn', message: NOT_STARTED });
  }
}

const reportFailure = (error: unknown) => log.warn('could not note a returned prompt:', loggedMessage(error));

async function isInSession({ sessionStore }: IpcServices, { id, composer }: UnsentPrompt): Promise<boolean> {
  const session = isSessionId(composer) ? await sessionStore.get(composer).catch(() => null) : null;
  return session !== null && containsPrompt(session, id);
}

/**
 * Forgets a prompt or steer once it has been sent. If it didn't reach the agent, the page that sent it returns it to the
 * composer. If that page is gone, this returns it to the next one.
 */
export async function followPrompt<Outcome>(
  { sessionSwitch, unsentPrompts }: IpcServices,
  id: string | undefined,
  sent: Promise<Outcome>,
  isDelivered: (outcome: Outcome) => boolean,
): Promise<Outcome> {
  const { pageCount } = sessionSwitch;
  const hasArrived = await sent.then(isDelivered, () => false);
  const prompt = unsentPrompts.list().find((other) => other.id === id);
  if (prompt && hasArrived) unsentPrompts.forget(prompt.id);
  else if (prompt?.isSubmitted && sessionSwitch.pageCount !== pageCount && !isAppQuitting()) {
    sessionSwitch.returnPrompt(prompt);
  }
  return sent;
}
