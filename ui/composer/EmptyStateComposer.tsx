// The composer of a session that does not exist yet.
import type { SessionScope } from '@/shared/types/session';
import type { NewSessionInput } from './newSession';

export interface EmptyStateComposerProps {
  mode: SessionScope;
  /**
   * Creates the session and sends its first prompt. The composer is emptied at once; text and attachments come back,
   * with an error notice, when this fails. It may take as long as the turn.
   */
  onSubmit(input: NewSessionInput): Promise<void> | void;
}

export function EmptyStateComposer(_props: EmptyStateComposerProps) {
  return null;
}
