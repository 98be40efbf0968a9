// One message of the conversation. It is only rendered again when its own record changes.
import { memo, useState } from 'react';
import { isAutoModel } from '@/shared/constants/models';
import type { ModelInfo } from '@/shared/types/capabilities';
import { Markdown } from '@/ui/components/markdown/Markdown';
import { cn } from '@/ui/foundation/kit/cn';
import { SelectionEnd } from '@/ui/foundation/kit/SelectionEnd';
import { useSessionRow, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import type { AssistantTimelineMessage, Sentiment } from '@/ui/foundation/session/types';
import { rateReply } from '../feedback/rateReply';
import { RateResponseDialog } from '../feedback/RateResponseDialog';
import { resolvePromptSummaryLabel } from './labels';
import { MessageActions } from './MessageActions';
import { MessageFrame } from './MessageFrame';
import { useMonotonicHeight } from './useMonotonicHeight';
import { UserMessage } from './UserMessage';

interface RowProps {
  /** Animates the message when it appears. Only the first value counts. */
  shouldAnimate: boolean;
  streaming: boolean;
  isLastItem: boolean;
  /** Whether the user can rate the reply now. */
  ratable: boolean;
  models: readonly ModelInfo[];
}

interface MessageRowProps extends RowProps {
  id: string;
  pinUserMessages: boolean;
  /** Shows only the source text, because the message isn't in view yet. */
  isPlain: boolean;
}

export const MessageRow = memo(function MessageRow({ id, pinUserMessages, isPlain, ...props }: MessageRowProps) {
  const message = useSessionRow('messages', id);
  if (!message) return null;
  if (isPlain)
    return (
      <MessageFrame id={id} role={message.role} className="whitespace-pre-wrap">
        {message.text}
      </MessageFrame>
    );
  if (message.role === 'assistant') return <AssistantMessage message={message} {...props} />;
  const { text, attachments, steerPending } = message;
  return (
    <UserMessage
      messageId={id}
      text={text}
      attachments={attachments}
      steerPending={steerPending}
      sticky={pinUserMessages}
      shouldAnimate={props.shouldAnimate}
    />
  );
});

function AssistantMessage(props: RowProps & { message: AssistantTimelineMessage }) {
  const { message, shouldAnimate, streaming, isLastItem, ratable, models } = props;
  const { id, text, createdAt, requestedModelId, responseModelId, ratedSentiment } = message;
  const [enters] = useState(shouldAnimate);
  const store = useSessionStoreRef();
  /** The rating whose dialog is open. */
  const [rating, setRating] = useState<{ sentiment: Sentiment }>();
  const ref = useMonotonicHeight(streaming);
  return (
    <MessageFrame id={id} role="assistant" className={cn('group/message', enters && 'animate-rise-in')}>
      <div ref={ref}>
        <Markdown fadeInWords={streaming}>{text}</Markdown>
      </div>
      <SelectionEnd />
      <MessageActions
        text={text}
        hidden={streaming}
        alwaysVisible={isLastItem && !streaming}
        modelLabel={resolvePromptSummaryLabel(models, requestedModelId, responseModelId)}
        createdAt={createdAt}
        ratable={ratable}
        ratedSentiment={ratedSentiment}
        onRate={(sentiment) => setRating({ sentiment })}
      />
      {rating && (
        <RateResponseDialog
          sentiment={rating.sentiment}
          isAutoModel={isAutoModel(requestedModelId)}
          onSubmit={async (reason) => {
            const isSaved = await rateReply(store, id, rating.sentiment, reason);
            // During the request, the user may have closed this dialog and started to write in another one.
            if (isSaved) setRating((open) => (open === rating ? undefined : open));
          }}
          onCancel={() => setRating(undefined)}
        />
      )}
    </MessageFrame>
  );
}
