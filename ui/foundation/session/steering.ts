// The user's messages on their way into the conversation: bubbles, steers of a running turn, and text that returns to
// the composer. The agent's echo of a steer, its refusal, the user's stop and the reply to the request itself may
// arrive in any order. In the end each steer is either one bubble or text in the composer.
import type { MainEventOf } from '@/bridge/events';
import type { FileAttachment } from '@/shared/types/attachment';
import { isSessionId } from '@/shared/types/session';
import { sameSteerText } from '@/shared/utils/imageReferences';
import { restoreDraft } from '@/shared/utils/restoreDraft';
import { withoutPrompts } from './prompts';
import { hasDraft, isTurnLive } from './sessionRecord';
import { isPendingSteer, nextUserId, withoutMessages } from './timelineRows';
import type { AddUserMessageOptions, BouncedDraft, SessionViewState, UserTimelineMessage } from './types';

const without = (texts: readonly string[], index: number): readonly string[] =>
  index < 0 ? texts : texts.toSpliced(index, 1);

const indexOfSteer = (texts: readonly string[], text: string): number =>
  texts.findIndex((other) => sameSteerText(other, text));

export function withUserMessage(
  session: SessionViewState,
  text: string,
  { attachments = [], steerPending = false }: AddUserMessageOptions = {},
): SessionViewState {
  const id = nextUserId();
  const echo = steerPending ? indexOfSteer(session.pendingSteerAcks, text) : -1;
  const waits = steerPending && echo < 0;
  const startsTurn = !steerPending && !isTurnLive(session);
  const message: UserTimelineMessage = {
    id,
    role: 'user',
    text,
    createdAt: Date.now(),
    ...(waits && { steerPending: true }),
    ...(attachments.length > 0 && { attachments: [...attachments] }),
  };
  return {
    ...session,
    messages: session.messages.with(id, message),
    timeline: [...session.timeline, { kind: 'user-message', id, steerPending: waits }],
    // If the turn that picked up the steer has already ended, there is no response to wait for.
    awaitingResponse: session.awaitingResponse || echo < 0 || session.streamPhase === 'streaming',
    // The new turn will report whether sign-in is still needed. Until then the flag would hide its errors.
    ...(startsTurn && { turnStartIndex: session.timeline.length, authRequired: undefined }),
    ...(steerPending && {
      pendingSteerAcks: without(session.pendingSteerAcks, echo),
      pendingSteerSubmissions: without(session.pendingSteerSubmissions, session.pendingSteerSubmissions.indexOf(text)),
    }),
  };
}

/** Call this when a steer request ended without a bubble. */
export function withoutSteerSubmission(session: SessionViewState, text: string): SessionViewState {
  const submitted = session.pendingSteerSubmissions.indexOf(text);
  const dropped = indexOfSteer(session.droppedSteerSubmissions, text);
  if (submitted < 0 && dropped < 0) return session;
  return {
    ...session,
    pendingSteerSubmissions: without(session.pendingSteerSubmissions, submitted),
    droppedSteerSubmissions: without(session.droppedSteerSubmissions, dropped),
  };
}

function findPendingSteerBubble(
  { timeline, messages }: SessionViewState,
  text: string,
  excluded?: ReadonlyMap<string, unknown>,
): UserTimelineMessage | undefined {
  for (const row of timeline) {
    if (!isPendingSteer(row) || excluded?.has(row.id)) continue;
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
  if (bubble) {
    const { steerPending: _confirmed, ...message } = bubble;
    return {
      ...session,
      messages: session.messages.with(bubble.id, message),
      timeline: session.timeline.map((row) =>
        row.kind === 'user-message' && row.id === bubble.id ? { ...row, steerPending: false } : row,
      ),
    };
  }
  // The agent echoes every message of the user, including those that weren't steers from this page.
  const cameBeforeBubble = indexOfSteer(session.pendingSteerSubmissions, text) >= 0;
  return cameBeforeBubble ? { ...session, pendingSteerAcks: [...session.pendingSteerAcks, text] } : session;
}

/**
 * Removes steers that the agent never picked up. Their bubbles disappear, and those without a bubble won't get one.
 * Returns the messages as the user wrote them, and the attachments of the bubbles.
 */
function removePendingSteerMessages(session: SessionViewState, steers: readonly string[]) {
  const bubbles = new Map<string, UserTimelineMessage>();
  let unanswered = session.droppedSteerSubmissions.reduce(
    (left, dropped) => without(left, indexOfSteer(left, dropped)),
    session.pendingSteerSubmissions,
  );
  const dropped: string[] = [];
  const texts = steers.map((text) => {
    const bubble = findPendingSteerBubble(session, text, bubbles);
    if (bubble) bubbles.set(bubble.id, bubble);
    const submitted = bubble ? -1 : indexOfSteer(unanswered, text);
    if (submitted >= 0) dropped.push(text);
    unanswered = without(unanswered, submitted);
    return bubble?.text ?? text;
  });
  return {
    session: {
      ...withoutMessages(session, [...bubbles.keys()]),
      droppedSteerSubmissions: [...session.droppedSteerSubmissions, ...dropped],
    },
    text: texts.join('\n'),
    attachments: [...bubbles.values()].flatMap(({ attachments = [] }) => attachments),
  };
}

export function steerQueueDropped(
  before: SessionViewState,
  { steering, attachments = [] }: MainEventOf<'steerQueueDropped'>,
): SessionViewState {
  const { session, text, attachments: ofBubbles } = removePendingSteerMessages(before, steering);
  return withRestoredDraft(session, text, [...ofBubbles, ...attachments]);
}

export function streamCancelling(
  before: SessionViewState,
  { steerPrompt = '', steerPrompts = [], attachments = [] }: MainEventOf<'streamCancelling'>,
): SessionViewState {
  const { session } = removePendingSteerMessages(before, steerPrompts);
  return {
    ...withoutPrompts(withRestoredDraft(session, steerPrompt, attachments)),
    streamPhase: 'cancelling',
    awaitingResponse: false,
    ratableMessageId: undefined,
  };
}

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
export const withMovedDraft = (session: SessionViewState, moved: SessionViewState): SessionViewState => ({
  ...withRestoredDraft(session, moved.draft, moved.attachments),
  ...(!isSessionId(session.sessionId) && !hasDraft(session) && { choices: moved.choices }),
});
