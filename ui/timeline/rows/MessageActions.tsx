// The actions for a reply (copying and rating), with its model and time.
import { cn } from '@/ui/foundation/kit/cn';
import { CopyIconButton } from '@/ui/foundation/kit/CopyIconButton';
import { useTimeLabel } from '@/ui/foundation/kit/useTimeLabel';
import type { Sentiment } from '@/ui/foundation/session/types';
import { FEEDBACK_SENTIMENTS, FEEDBACK_THUMBS } from '../feedback/reasons';
import { messageTimestamp } from './labels';

interface MessageActionsProps {
  text: string;
  /** While the reply streams, the bar is empty but keeps its space. */
  hidden?: boolean;
  /** If false, the bar is only visible while the pointer is over the message or the focus is in it. */
  alwaysVisible?: boolean;
  modelLabel?: string;
  createdAt?: number;
  ratable?: boolean;
  /** The rating that the user gave. It stays visible even when the reply can no longer be rated. */
  ratedSentiment?: Sentiment;
  onRate?: (sentiment: Sentiment) => void;
}

const ON_DEMAND =
  'shown-on-hover opacity-0 group-focus-within/message:opacity-100 group-hover/message:opacity-100 [@media(hover:none)]:opacity-100';

export function MessageActions({
  text,
  hidden = false,
  alwaysVisible = false,
  modelLabel,
  createdAt,
  ratable = false,
  ratedSentiment,
  onRate,
}: MessageActionsProps) {
  const timeLabel = useTimeLabel((now) => messageTimestamp(createdAt, now)?.label);
  if (hidden) return <div className="h-6" />;
  const thumbs = ratedSentiment ? [ratedSentiment] : ratable ? FEEDBACK_SENTIMENTS : [];
  return (
    <div
      className={cn(
        'flex h-6 animate-fade-in items-center gap-1 text-xs text-muted-foreground transition-opacity select-none',
        !alwaysVisible && ON_DEMAND,
      )}
    >
      <CopyIconButton getText={() => text} label="Copy message" className="-ml-1.5 size-6" />
      {thumbs.map((sentiment) => (
        <FeedbackThumb
          key={sentiment}
          sentiment={sentiment}
          rated={ratedSentiment !== undefined}
          onClick={() => onRate?.(sentiment)}
        />
      ))}
      <span className="flex min-w-0 gap-1">
        {modelLabel && <span className="truncate">{modelLabel}</span>}
        {timeLabel && (
          <span title={messageTimestamp(createdAt)?.title} className="shrink-0">
            {modelLabel ? `· ${timeLabel}` : timeLabel}
          </span>
        )}
      </span>
    </div>
  );
}

interface FeedbackThumbProps {
  sentiment: Sentiment;
  /** The button only shows the rating that was given. */
  rated: boolean;
  onClick: () => void;
}

function FeedbackThumb({ sentiment, rated, onClick }: FeedbackThumbProps) {
  const { label, Icon } = FEEDBACK_THUMBS[sentiment];
  return (
    <button
      type="button"
      aria-label={label}
      aria-pressed={rated}
      // Not `disabled`, because the button receives the focus back from the dialog.
      aria-disabled={rated}
      onClick={rated ? undefined : onClick}
      className={cn(
        'grid size-6 place-items-center rounded-md transition-colors',
        rated ? 'text-foreground' : 'hover:bg-hover hover:text-foreground',
      )}
    >
      <Icon className="size-3.5" />
    </button>
  );
}
