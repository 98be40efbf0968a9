// What the search over past conversations answers.
import type { SessionScope } from './session';

export interface SessionSearchHit {
  /** The application's session with this conversation; null for one that only the agent knows. */
  tavrinSessionId: string | null;
  harnessSessionId: string;
  /** The message to show; of a conversation found by its title alone, the last one. */
  messageId: string | null;
  scope: SessionScope;
  title: string | null;
  /** ISO time of the last entry. */
  updatedAt: string | null;
  /** The normalised terms and phrases that were found. */
  matchedTerms: string[];
  /** One line of the message around the first match; it may begin and end with "…". */
  snippet: string;
}
