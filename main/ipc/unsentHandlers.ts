// Stores what the user types, and returns it to the next page.
import type { Emit } from '@/bridge/events';
import type { OperationName } from '@/bridge/operations';
import type { MessageSender } from '@/main/messageSender/messageSender';
import type { SessionManager } from '@/main/orchestration/sessionManager';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { HOME_PROJECT_ID } from '@/shared/types/project';
import { isSessionId, type Session } from '@/shared/types/session';
import { newSessionDraftId, type UnsentPrompt, unsentPromptSchema } from '@/shared/types/unsentPrompt';
import { restoreDraft } from '@/shared/utils/restoreDraft';
import type { Channels } from '@/shell/contract';
import { registerHandler, registerListener } from './registerHandler';

const NOT_STARTED = 'Your prompt could not start a session. It is back in the composer where you typed it.';

export interface UnsentServices {
  emit: Emit;
  channels: Channels;
  messageSender: Pick<MessageSender, 'isBusy'>;
  sessionManager: Pick<SessionManager, 'unsentPrompts'>;
  sessionStore: Pick<SessionStore, 'get'>;
}

export function registerUnsentHandlers(services: UnsentServices): OperationName[] {
  const { channels, sessionManager } = services;
  const { unsentPrompts } = sessionManager;
  return [
    registerListener(channels, 'keepUnsent', unsentPromptSchema, (prompt) => unsentPrompts.keep(prompt)),
    registerHandler(channels, 'readUnsent', async () => {
      await returnSubmitted(services);
      return unsentPrompts.list().filter(({ state }) => !state);
    }),
  ];
}

/** Returns the prompts to their composers that the previous page had submitted, but that have not arrived anywhere. */
async function returnSubmitted(services: UnsentServices): Promise<void> {
  const { emit, sessionManager } = services;
  const { unsentPrompts } = sessionManager;
  // The first one is added last, because each comes before the text that is already in the composer.
  for (const prompt of unsentPrompts.list().toReversed()) {
    const { id, composer, state, ...submitted } = prompt;
    if (state === 'sending' && services.messageSender.isBusy(composer)) continue;
    if (await isInSession(services, prompt)) unsentPrompts.forget(id);
    else if (state) {
      const typed = unsentPrompts.find(composer) ?? { attachments: [], text: '' };
      const { text, attachments } = restoreDraft(typed, submitted);
      unsentPrompts.keep({ ...submitted, id, composer, text, attachments: [...attachments] });
      if (!isSessionId(composer)) emit({ type: 'notify', level: 'warn', message: NOT_STARTED });
    }
  }
}

/** The application may have ended between storing a prompt in its session and forgetting it here. */
async function isInSession({ sessionStore }: UnsentServices, { id, composer }: UnsentPrompt): Promise<boolean> {
  if (!isSessionId(composer)) return false;
  const session = await sessionStore.get(composer).catch(() => null);
  return session?.lastPromptId === id || !!session?.queuedMessages?.some((message) => message.id === id);
}

/**
 * Makes the first prompt of a new session its draft, until the page sends it there. If the page is closed before that,
 * the user finds the prompt in the session.
 */
export function keepFirstPrompt({ unsentPrompts }: SessionManager, { id, scope, projectId, firstPrompt }: Session) {
  const submittedIn = (project?: string) => unsentPrompts.find(newSessionDraftId(scope, project), 'submitted');
  // The composer doesn't know the default project's own id.
  const submitted = submittedIn(projectId || undefined) ?? submittedIn(HOME_PROJECT_ID);
  const prompt = submitted ?? { id: crypto.randomUUID(), attachments: [], text: firstPrompt };
  unsentPrompts.keep({ ...prompt, composer: id, state: undefined, choices: undefined });
}
