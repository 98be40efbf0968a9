// The two ratings for a reply, and the reasons to choose from.
import { ThumbsDown, ThumbsUp, type LucideIcon } from 'lucide-react';
import { beginningOf } from '@/shared/utils/truncate';
import type { Sentiment } from '@/ui/foundation/session/types';

export const FEEDBACK_SENTIMENTS = ['positive', 'negative'] as const;

export const FEEDBACK_THUMBS: Record<Sentiment, { label: string; verdict: string; Icon: LucideIcon }> = {
  positive: { label: 'Good response', verdict: 'Good', Icon: ThumbsUp },
  negative: { label: 'Bad response', verdict: 'Bad', Icon: ThumbsDown },
};

const REASONS: Record<Sentiment, readonly string[]> = {
  positive: ['Solved my task', 'Followed my instructions', 'Good code/output quality', 'Fast response'],
  negative: ["Didn't solve the task", 'Ignored my instructions', 'Gave incorrect code/output', 'Too slow'],
};
const AUTO_REASON: Record<Sentiment, string> = {
  positive: 'Auto picked the right model',
  negative: 'Auto picked the wrong model',
};
export const SOMETHING_ELSE = 'Something else…';
export const REASON_MAX_LENGTH = 300;

/** `isAuto` says that the model was chosen automatically. */
export const buildReasonOptions = (sentiment: Sentiment, isAuto: boolean): string[] => [
  ...REASONS[sentiment],
  ...(isAuto ? [AUTO_REASON[sentiment]] : []),
  SOMETHING_ELSE,
];

/** Returns the reason to send, which is never empty. */
export function resolveFeedbackReason(selection: string | undefined, details: string): string | undefined {
  if (selection !== SOMETHING_ELSE) return selection;
  return beginningOf(details.trim(), REASON_MAX_LENGTH) || undefined;
}
