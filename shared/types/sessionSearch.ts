// Results of the search in past conversations.
import type { SessionScope } from './session';

export interface SessionSearchHit {
  /** The application's session for this conversation, or null if only the agent has a record of it. */
  tavrinSessionId: string | null;
  harnessSessionId: string;
  /** The message to show. If only the title matched, this is the last message. */
  messageId: string | null;
  scope: SessionScope;
  /** The same as in the sidebar, if the application has a session for this conversation. */
  title: string;
  /** Time of the last entry, as an ISO string. */
  updatedAt: string | null;
  /** The normalised terms and phrases that matched. */
  matchedTerms: string[];
  /** One line of the message around the first match. May start and end with "…". */
  snippet: string;
}
