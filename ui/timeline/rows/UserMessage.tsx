// A message from the user.
import { useMemo, useState } from 'react';
import type { FileAttachment } from '@/shared/types/attachment';
import { attachmentKey, partitionAttachments } from '@/shared/utils/attachments';
import { stripLeadingImageReferenceTagManifest } from '@/shared/utils/imageReferences';
import { stripLeadingImageReferenceManifest } from '@/ui/components/markdown/imageTokens';
import { Markdown } from '@/ui/components/markdown/Markdown';
import { AttachmentThumbs, FileAttachmentPill } from '@/ui/composer/attachments';
import { cn } from '@/ui/foundation/kit/cn';
import { SelectionEnd } from '@/ui/foundation/kit/SelectionEnd';
import { TimelineFade } from '../layout/TimelineFade';
import { fadedEdges, useScrollShadow } from '../layout/useScrollShadow';
import { MessageFrame } from './MessageFrame';

interface UserMessageProps {
  messageId: string;
  text: string;
  attachments?: readonly FileAttachment[];
  shouldAnimate?: boolean;
  /** A steer that the agent has not picked up yet. */
  steerPending?: boolean;
  /** Keeps the message at the top of the view while the reply to it is on screen. */
  sticky?: boolean;
}

const NO_ATTACHMENTS: readonly FileAttachment[] = [];

const withoutManifest = (text: string, imageCount: number): string =>
  stripLeadingImageReferenceManifest(stripLeadingImageReferenceTagManifest(text, imageCount), imageCount);

export function UserMessage({
  messageId,
  text,
  attachments = NO_ATTACHMENTS,
  shouldAnimate = false,
  steerPending = false,
  sticky = false,
}: UserMessageProps) {
  const [enters] = useState(shouldAnimate && !steerPending);
  const { ref, state } = useScrollShadow();
  const { imageAttachments, textAttachments } = useMemo(() => partitionAttachments(attachments), [attachments]);
  const shownText = withoutManifest(text, imageAttachments.length);
  return (
    <MessageFrame
      id={messageId}
      role="user"
      className={cn(
        'flex justify-end',
        enters && 'animate-rise-in',
        steerPending && 'opacity-45',
        // A little wider than the text below it, because code at the end of a line sticks out.
        sticky && '-mx-1 bg-background px-1 pt-4',
      )}
    >
      <div className="max-w-4/5 rounded-xl rounded-br-md bg-bubble py-2">
        <div
          ref={ref}
          {...fadedEdges(state)}
          className={cn(
            'flex max-h-37.5 flex-col gap-2 overflow-y-auto px-4',
            // In a low or strongly enlarged window, a pinned prompt shows only three lines. Otherwise it would cover the
            // whole reply.
            sticky && 'low:max-h-17.25',
          )}
        >
          {imageAttachments.length > 0 && (
            <div className="flex flex-wrap gap-2">
              <AttachmentThumbs images={imageAttachments} />
            </div>
          )}
          {shownText && (
            <Markdown compact typed imageReferences={imageAttachments}>
              {shownText}
            </Markdown>
          )}
          {textAttachments.length > 0 && (
            <div className="flex flex-wrap gap-2">
              {textAttachments.map((file) => (
                <FileAttachmentPill
                  key={attachmentKey(file)}
                  attachment={file}
                  displayedAttachments={textAttachments}
                />
              ))}
            </div>
          )}
        </div>
      </div>
      <SelectionEnd />
      {sticky && <TimelineFade direction="down" className="absolute inset-x-0 top-full" />}
    </MessageFrame>
  );
}
