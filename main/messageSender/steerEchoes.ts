// Matches the agent's echoes to the user's steers. The agent echoes a steer when it picks it up in its work, which can
// happen before it confirms the request. Such a steer must not be returned to the user later.
import type { SteerEvent } from '@/main/sessionProvider/handler/handlerTypes';
import type { TurnSeq } from '@/main/sessionProvider/turnSequence';
import { sameSteerText } from '@/shared/utils/imageReferences';

/** A steer whose request the agent has not confirmed yet. */
interface SteerSubmission {
  text: string;
  /** Whether the agent has already echoed it. */
  acknowledged: boolean;
}

export class SteerEchoes {
  /** Keyed by session id, then by `seq`. Refused steers stay until `forget`. */
  private readonly submissions = new Map<string, Map<TurnSeq, SteerSubmission>>();

  constructor(
    /** Returns the live list (not a copy) of the confirmed steers of the session's turn. */
    private readonly waiting: (sessionId: string) => { text: string }[],
    /** Called when the agent has picked up a steer. */
    private readonly onTaken: (sessionId: string, text: string) => void = () => {},
  ) {}

  submitted({ sessionId, steerPrompt, seq }: SteerEvent): void {
    const submissions = this.submissions.get(sessionId) ?? new Map<TurnSeq, SteerSubmission>();
    this.submissions.set(sessionId, submissions.set(seq, { text: steerPrompt, acknowledged: false }));
  }

  echoed(sessionId: string, text: string): void {
    const waiting = this.stopWaiting(sessionId, text);
    if (waiting) return this.onTaken(sessionId, waiting.text);
    // Use the latest match, because an earlier steer with the same text may have been refused.
    const submission = [...(this.submissions.get(sessionId)?.values() ?? [])].findLast(
      (steer) => !steer.acknowledged && sameSteerText(steer.text, text),
    );
    if (!submission) return;
    submission.acknowledged = true;
    this.onTaken(sessionId, submission.text);
  }

  /** Called when the agent has confirmed the request. Returns true if it has already picked up the steer. */
  confirmed({ sessionId, seq }: SteerEvent): boolean {
    const submissions = this.submissions.get(sessionId);
    const acknowledged = submissions?.get(seq)?.acknowledged ?? false;
    submissions?.delete(seq);
    if (submissions?.size === 0) this.forget(sessionId);
    return acknowledged;
  }

  /** Called when the agent has removed these steers from its queue without using them. */
  dropped(sessionId: string, texts: string[]): void {
    for (const text of texts) this.stopWaiting(sessionId, text);
  }

  private stopWaiting(sessionId: string, text: string): { text: string } | undefined {
    const waiting = this.waiting(sessionId);
    const index = waiting.findIndex((steer) => sameSteerText(steer.text, text));
    return index === -1 ? undefined : waiting.splice(index, 1)[0];
  }

  forget(sessionId: string): void {
    this.submissions.delete(sessionId);
  }
}
