// The user's messages on their way into the conversation: bubbles, steers of a running turn, and text that returns to
// the composer. A steer has its bubble from the moment of sending, so it doesn't matter in which order the agent's echo,
// its refusal, the user's stop and the reply to the request arrive.
import type { MainEventOf } from '@/bridge/events';
import type { FileAttachment } from '@/shared/types/attachment';
import { isSessionId } from '@/shared/types/session';
import { sameSteerText } from '@/shared/utils/imageReferences';
import { restoreDraft } from '@/shared/utils/restoreDraft';
import type { Draft } from './drafts';
import { withoutPrompts } from './prompts';
import { hasDraft, isTurnLive } from './sessionRecord';
import { isPendingSteer, nextUserId, withoutMessages } from './timelineRows';
import type { AddUserMessageOptions, BouncedDraft, SessionViewState, UserTimelineMessage } from './types';

export function withUserMessage(
  session: SessionViewState,
  text: string,
  { attachments = [], steerPending = false }: AddUserMessageOptions = {},
): SessionViewState {
  const id = nextUserId();
  const startsTurn = !steerPending && !isTurnLive(session);
  const message: UserTimelineMessage = {
    id,
    role: 'user',
    text,
    createdAt: Date.now(),
    ...(steerPending && { steerPending: true }),
    ...(attachments.length > 0 && { attachments: [...attachments] }),
  };
  return {
    ...session,
    messages: session.messages.with(id, message),
    timeline: [...session.timeline, { kind: 'user-message', id, steerPending }],
    awaitingResponse: true,
    // The new turn will report whether sign-in is still needed. Until then the flag would hide its errors.
    ...(startsTurn && { turnStartIndex: session.timeline.length, authRequired: undefined }),
  };
}

function findPendingSteerBubble(
  { timeline, messages }: SessionViewState,
  text: string,
): UserTimelineMessage | undefined {
  for (const row of timeline) {
    if (!isPendingSteer(row)) continue;
    const message = messages.get(row.id);
    if (message?.role === 'user' && sameSteerText(message.text, text)) return message;
  }
  return undefined;
}

export function steerAcknowledged(
  session: SessionViewState,
  { text }: MainEventOf<'steerAcknowledged'>,
): SessionViewState {
  const bubble = findPendingSteerBubble(session, text);
  // The agent echoes every message of the user, including those that weren't steers from this page.
  if (!bubble) return session;
  const { steerPending: _confirmed, ...message } = bubble;
  return {
    ...session,
    messages: session.messages.with(bubble.id, message),
    timeline: session.timeline.map((row) =>
      row.kind === 'user-message' && row.id === bubble.id ? { ...row, steerPending: false } : row,
    ),
  };
}

/** Removes the bubbles of steers that the agent has never picked up. */
function removePendingSteerMessages(session: SessionViewState, steers: readonly string[]): SessionViewState {
  let remaining = session;
  for (const text of steers) {
    const bubble = findPendingSteerBubble(remaining, text);
    if (bubble) remaining = withoutMessages(remaining, [bubble.id]);
  }
  return remaining;
}

export const steerQueueDropped = (
  before: SessionViewState,
  { steering, attachments = [] }: MainEventOf<'steerQueueDropped'>,
): SessionViewState =>
  withRestoredDraft(removePendingSteerMessages(before, steering), steering.join('\n'), attachments);

export const streamCancelling = (
  before: SessionViewState,
  { steerPrompt = '', steerPrompts = [], attachments = [] }: MainEventOf<'streamCancelling'>,
): SessionViewState => ({
  ...withoutPrompts(withRestoredDraft(removePendingSteerMessages(before, steerPrompts), steerPrompt, attachments)),
  streamPhase: 'cancelling',
  awaitingResponse: false,
  ratableMessageId: undefined,
});

export const withBouncedDraft = (
  session: SessionViewState,
  { prompt, attachments, bubbleId }: BouncedDraft,
): SessionViewState => ({
  ...withRestoredDraft(bubbleId ? withoutMessages(session, [bubbleId]) : session, prompt, attachments),
  awaitingResponse: false,
  draftRecovered: true,
});

/** Puts text and attachments back into the composer, before anything typed since. */
export function withRestoredDraft(
  session: SessionViewState,
  text: string,
  attachments: readonly FileAttachment[],
): SessionViewState {
  const restored = restoreDraft({ text: session.draft, attachments: session.attachments }, { text, attachments });
  return { ...session, draft: restored.text, attachments: restored.attachments };
}

/** Moves a draft into `session`. An empty draft for a new session also receives the choices of the moved one. */
export const withMovedDraft = (session: SessionViewState, moved: Draft): SessionViewState => ({
  ...withRestoredDraft(session, moved.draft, moved.attachments),
  ...(!isSessionId(session.sessionId) && !hasDraft(session) && { choices: moved.choices }),
});
