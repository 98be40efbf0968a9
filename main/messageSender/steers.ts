// Owns the user's steers, from the moment they are sent until each of them ends in one place: the agent picks it up, or
// it returns to the composer because no turn is running any more. Until then, only the agent's memory contains it, so it
// is also stored in the session's file.
import { isAppQuitting } from '@/main/core/quitting';
import { unmatched } from '@/main/core/unmatched';
import { settledWithin } from '@/main/core/withDeadline';
import type { PageMessenger } from '@/main/orchestration/pageMessenger';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { STEER_INJECTED, type SteerResult } from '@/shared/acp/results';
import type { FileAttachment } from '@/shared/types/attachment';
import type { Session } from '@/shared/types/session';
import { imageReferenceWireText, sameSteerText } from '@/shared/utils/imageReferences';
import { endTextSegment, persistRunningTurn } from './sessionCommits';
import type { StreamContext } from './streamContext';

let lastTurnSeq = 0;

/** Numbers steers and unprompted turns in one sequence, so that two numbers show which came first. */
export const nextTurnSeq = (): number => ++lastTurnSeq;

interface SteerSubmission {
  text: string;
  attachments: FileAttachment[];
  /** When it was sent, as a number from `nextTurnSeq`. */
  issuedAt: number;
  /** Unset once the agent has accepted the steer. */
  answer?: Promise<SteerResult>;
}

interface Deps {
  acpHandler: Pick<AcpHandler, 'steer' | 'forgetSteers' | 'remotePrompts'>;
  pageMessenger: Pick<PageMessenger, 'post'>;
  sessionStore: Pick<SessionStore, 'updateWaitingSteers' | 'mergeSnapshot'>;
}

/** What this needs to know about the sessions' turns. */
interface Turns {
  /** Whether a turn is running, with or without a prompt. */
  isStreaming(sessionId: string): boolean;
  /** Returns the running turn of a prompt. */
  turnOf(sessionId: string): StreamContext | undefined;
}

export class Steers {
  /**
   * The steers of each session that the agent hasn't picked up yet, oldest first. A session without an entry may have
   * stored ones from before the application's last exit.
   */
  private readonly pendingSteersBySession = new Map<string, Set<SteerSubmission>>();

  constructor(
    private readonly deps: Deps,
    private readonly turns: Turns,
  ) {}

  /** Sends a message into the running turn. The agent has accepted it if the status is "injected". */
  async send(sessionId: string, text: string, attachments: FileAttachment[] = []): Promise<SteerResult> {
    const answer = this.deps.acpHandler.steer(sessionId, text);
    const steer: SteerSubmission = { text, attachments, issuedAt: nextTurnSeq(), answer };
    const steers = this.pendingSteers(sessionId).add(steer);
    this.pendingSteersBySession.set(sessionId, steers);
    const isAccepted = await answer.then(
      ({ status }) => status === STEER_INJECTED,
      () => false,
    );
    if (!isAccepted) steers.delete(steer);
    // The agent may have picked it up before it answered.
    else if (steers.has(steer)) {
      steer.answer = undefined;
      this.store(sessionId);
      // Its turn may be over by now.
      this.turnEnded(sessionId);
    }
    return answer;
  }

  /** Waits until the agent has answered all steers that it has received by now, but no longer than `timeoutMs`. */
  async awaitSteersSettled(sessionId: string, timeoutMs: number): Promise<void> {
    await settledWithin(timeoutMs, Promise.allSettled([...this.pendingSteers(sessionId)].map(({ answer }) => answer)));
  }

  /** Whether the agent hasn't picked up a steer with this text yet. */
  has(sessionId: string, text: string): boolean {
    return [...this.pendingSteers(sessionId)].some((steer) => sameSteerText(steer.text, text));
  }

  /** Whether the agent has accepted a steer that was sent after this turn began, and hasn't picked it up yet. */
  isWaiting(sessionId: string, startedAt: number): boolean {
    return this.accepted(sessionId).some(({ issuedAt }) => issuedAt > startedAt);
  }

  /** Shows the waiting steers to a page that doesn't have them. */
  show(sessionId: string): void {
    for (const { text } of this.pendingSteers(sessionId))
      this.deps.pageMessenger.post({ type: 'userMessageSent', sessionId, text, steerPending: true });
  }

  // ---- What happens to them

  /** Call this when the agent repeats a message of the user. It does so with each steer that it picks up. */
  echoed(sessionId: string, text: string): void {
    const { pageMessenger, sessionStore } = this.deps;
    pageMessenger.post({ type: 'steerAcknowledged', sessionId, text });
    const steer = this.take(sessionId, text);
    if (!steer) return;
    // The agent's log may be gone or out of reach later.
    const turn = this.turns.turnOf(sessionId);
    if (turn) {
      endTextSegment(turn);
      turn.pendingSegments.push({ type: 'steer', content: steer.text, timestamp: Date.now() });
      void persistRunningTurn(sessionStore, turn);
    }
    this.store(sessionId, turn ? [] : [steer.text]);
  }

  /** Call this when the agent has removed these steers from its queue without using them. */
  dropped(sessionId: string, texts: string[]): void {
    const steers = texts.flatMap((text) => this.take(sessionId, text) ?? []);
    if (steers.length === 0) return;
    this.store(sessionId);
    this.giveBack(sessionId, steers);
  }

  /** Removes the steers that the agent has accepted. The caller returns them to the composer. */
  takeBack(sessionId: string): SteerSubmission[] {
    const steers = this.accepted(sessionId);
    for (const steer of steers) this.pendingSteers(sessionId).delete(steer);
    if (steers.length > 0) this.store(sessionId);
    return steers;
  }

  /**
   * Call this when a turn has ended, however that happened. If no other one is running, the agent no longer picks up the
   * steers that are left.
   */
  turnEnded(sessionId: string): void {
    // On exit they stay stored, because an agent in a remote workspace continues.
    if (isAppQuitting() || this.turns.isStreaming(sessionId)) return;
    const steers = this.takeBack(sessionId);
    if (steers.length === 0) return;
    this.giveBack(sessionId, steers);
    // Otherwise, the agent would use them with the next prompt too.
    this.deps.acpHandler.forgetSteers(sessionId);
  }

  /**
   * Call this when a session is opened again. Its last turn may have been cut off when the application exited, or have
   * continued in a remote workspace.
   */
  recover({ id, acpSessionId = '', messages, waitingSteers = [] }: Session): void {
    const isKnown = this.pendingSteersBySession.has(id);
    if (!isKnown) {
      const stored = waitingSteers.map((text) => ({ text, attachments: [], issuedAt: 0 }));
      this.pendingSteersBySession.set(id, new Set(stored));
    }
    if (this.accepted(id).length === 0) return;
    const known = messages.flatMap(({ role, content }) => (role === 'user' ? imageReferenceWireText(content) : []));
    for (const text of unmatched(this.deps.acpHandler.remotePrompts(acpSessionId), known))
      if (this.has(id, text)) this.echoed(id, text);
    this.turnEnded(id);
    // If the turn still runs, it can pick these up, but the page hasn't seen them since the restart.
    if (!isKnown) this.show(id);
  }

  // ---- The list

  private pendingSteers(sessionId: string): Set<SteerSubmission> {
    return this.pendingSteersBySession.get(sessionId) ?? new Set();
  }

  private accepted(sessionId: string): SteerSubmission[] {
    return [...this.pendingSteers(sessionId)].filter(({ answer }) => !answer);
  }

  private take(sessionId: string, text: string): SteerSubmission | undefined {
    const steers = this.pendingSteers(sessionId);
    const steer = [...steers].find((other) => sameSteerText(other.text, text));
    if (steer) steers.delete(steer);
    return steer;
  }

  private giveBack(sessionId: string, steers: SteerSubmission[]): void {
    const steering = steers.map(({ text }) => text);
    const attachments = steers.flatMap((steer) => steer.attachments);
    this.deps.pageMessenger.post({ type: 'steerQueueDropped', sessionId, steering, attachments });
  }

  /** Stores what is left. `used` is added to the conversation. */
  private store(sessionId: string, used: string[] = []): void {
    const waiting = this.accepted(sessionId).map(({ text }) => text);
    void this.deps.sessionStore.updateWaitingSteers(sessionId, waiting, used);
  }
}
