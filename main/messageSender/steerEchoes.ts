// Matches the agent's echoes to the steers that they repeat. The agent repeats a steer when it takes it up, which may
// be before the harness has answered the request; such a steer must not be handed back to the user later.
import type { SteerEvent } from '@/main/sessionProvider/handler/handlerTypes';
import { sameSteerText } from '@/shared/utils/imageReferences';

/** A steer whose request the harness has not confirmed. */
interface SteerSubmission {
  text: string;
  /** The agent has echoed it already. */
  acknowledged: boolean;
}

export class SteerEchoes {
  /** By session, then by the steer's turn sequence number. Those that the harness refused stay until `forget`. */
  private readonly submissions = new Map<string, Map<number, SteerSubmission>>();

  constructor(
    /** Gives the live list of the confirmed steers of the session's turn or run. */
    private readonly waiting: (sessionId: string) => { text: string }[],
    /** The agent has taken up what the user wrote. */
    private readonly onTaken: (sessionId: string, text: string) => void = () => {},
  ) {}

  submitted({ sessionId, steerPrompt, issuedAt }: SteerEvent): void {
    const submissions = this.submissions.get(sessionId) ?? new Map<number, SteerSubmission>();
    this.submissions.set(sessionId, submissions.set(issuedAt, { text: steerPrompt, acknowledged: false }));
  }

  echoed(sessionId: string, text: string): void {
    const waiting = this.stopWaiting(sessionId, text);
    if (waiting) return this.onTaken(sessionId, waiting.text);
    // The latest, since an earlier one with the same text may have been refused.
    const submission = [...(this.submissions.get(sessionId)?.values() ?? [])].findLast(
      (steer) => !steer.acknowledged && sameSteerText(steer.text, text),
    );
    if (!submission) return;
    submission.acknowledged = true;
    this.onTaken(sessionId, submission.text);
  }

  /** The harness has confirmed the steer. True when the agent has taken it up already. */
  confirmed({ sessionId, issuedAt }: SteerEvent): boolean {
    const submissions = this.submissions.get(sessionId);
    const acknowledged = submissions?.get(issuedAt)?.acknowledged ?? false;
    submissions?.delete(issuedAt);
    if (submissions?.size === 0) this.forget(sessionId);
    return acknowledged;
  }

  /** The harness has handed them back itself. */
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
