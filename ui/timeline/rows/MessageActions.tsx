// What can be done with a reply, and what there is to know about it: copy, the model, the time.
import { cn } from '@/ui/foundation/kit/cn';
import { CopyIconButton } from '@/ui/foundation/kit/CopyIconButton';
import { messageTimestamp } from './labels';

interface MessageActionsProps {
  text: string;
  /** The reply still streams: only the bar's room is there. */
  hidden?: boolean;
  /** Otherwise it shows while the pointer is over the message, or the focus in it. */
  alwaysVisible?: boolean;
  modelLabel?: string;
  createdAt?: number;
}

const ON_DEMAND =
  'opacity-0 group-focus-within/message:opacity-100 group-hover/message:opacity-100 [@media(hover:none)]:opacity-100';

export function MessageActions({
  text,
  hidden = false,
  alwaysVisible = false,
  modelLabel,
  createdAt,
}: MessageActionsProps) {
  if (hidden) return <div className="h-6" />;
  const time = messageTimestamp(createdAt);
  return (
    <div
      className={cn(
        'flex h-6 animate-fade-in items-center gap-1 text-xs text-muted-foreground transition-opacity select-none',
        !alwaysVisible && ON_DEMAND,
      )}
    >
      <CopyIconButton getText={() => text} label="Copy message" className="-ml-1.5 size-6" />
      <span className="flex min-w-0 gap-1">
        {modelLabel && <span className="truncate">{modelLabel}</span>}
        {time && (
          <span title={time.title} className="shrink-0">
            {modelLabel ? `· ${time.label}` : time.label}
          </span>
        )}
      </span>
    </div>
  );
}
