// The card in which the user allows or refuses what the agent wants to do.
import type { ReactNode } from 'react';
import type { ApprovalRequest } from '@/ui/foundation/session/types';

export interface PermissionPromptProps {
  /** The session to answer for; by default the one on screen. */
  sessionId?: string;
  /** The request to show; by default the session's first one. */
  approval?: ApprovalRequest;
}

export function PermissionPrompt(_props: PermissionPromptProps): ReactNode {
  return null;
}
