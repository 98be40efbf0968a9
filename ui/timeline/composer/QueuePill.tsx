// The prompts that wait for the running turn to end, above the composer's text.
import { ChevronDown, CornerDownRight, Paperclip, Pencil, Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import type { QueuedMessage } from '@/shared/types/session';
import { partitionAttachments } from '@/shared/utils/attachments';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { AttachmentThumb } from '@/ui/composer/attachments';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { fadedEdges, useScrollShadow } from '../layout/useScrollShadow';

interface RowActions {
  /** The agent takes prompts into a running turn. */
  canSteer?: boolean;
  turnRunning?: boolean;
  onSteer?(message: QueuedMessage): void;
  onEdit?(message: QueuedMessage): void;
  onDelete?(message: QueuedMessage): void;
}

interface QueuePillProps extends RowActions {
  queuedMessages: readonly QueuedMessage[];
}

export function QueuePill({ queuedMessages, ...actions }: QueuePillProps) {
  const [isOpen, setOpen] = useState(false);
  const listId = useId();
  const { ref, state } = useScrollShadow<HTMLUListElement>();
  if (queuedMessages.length === 0) return null;
  return (
    <div className="border-b px-2 py-1.5 text-sm">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={isOpen ? listId : undefined}
        onClick={() => setOpen(!isOpen)}
        className={cn(
          'flex h-6 items-center gap-1.5 rounded-md px-2 text-muted-foreground',
          'transition-colors hover:bg-hover hover:text-foreground',
        )}
      >
        {`${queuedMessages.length} queued`}
        <ChevronDown aria-hidden className={cn('size-3 transition-transform', !isOpen && 'rotate-180')} />
      </button>
      {isOpen && (
        <ul
          ref={ref}
          id={listId}
          tabIndex={0}
          aria-label="Queued messages"
          {...fadedEdges(state)}
          className="mt-1 max-h-[min(12rem,35vh)] overflow-y-auto"
        >
          {queuedMessages.map((message) => (
            <QueuePillRow key={message.id} message={message} {...actions} />
          ))}
        </ul>
      )}
    </div>
  );
}

function QueuePillRow({
  message,
  canSteer = false,
  turnRunning = false,
  onSteer,
  onEdit,
  onDelete,
}: RowActions & { message: QueuedMessage }) {
  const prompt = imageReferenceWireText(message.prompt);
  const { imageAttachments, textAttachments } = partitionAttachments(message.attachments);
  return (
    <li className="group flex h-8 items-center gap-2 rounded-md px-2 hover:bg-hover">
      <span title={prompt} className="min-w-0 flex-1 truncate">
        {prompt}
      </span>
      {imageAttachments.map((image, index) => (
        <AttachmentThumb
          key={image.path}
          attachment={image}
          number={index + 1}
          size="mini"
          lightboxImages={imageAttachments}
        />
      ))}
      {textAttachments.length > 0 && (
        <span className="flex items-center gap-0.5 text-xs text-muted-foreground">
          <Paperclip aria-hidden className="size-3.5" />
          {textAttachments.length}
        </span>
      )}
      <span
        className={cn(
          'flex items-center gap-0.5 opacity-0 transition-opacity',
          'group-focus-within:opacity-100 group-hover:opacity-100 [@media(hover:none)]:opacity-100',
        )}
      >
        {canSteer && (
          <RowButton
            hint="Steer into the running turn"
            prompt={prompt}
            disabled={!turnRunning}
            onClick={() => onSteer?.(message)}
          >
            <CornerDownRight />
            Steer
          </RowButton>
        )}
        <RowButton hint="Edit in composer" prompt={prompt} onClick={() => onEdit?.(message)}>
          <Pencil />
        </RowButton>
        <RowButton hint="Delete from queue" prompt={prompt} onClick={() => onDelete?.(message)}>
          <Trash2 />
        </RowButton>
      </span>
    </li>
  );
}

interface RowButtonProps extends React.ComponentProps<'button'> {
  hint: string;
  prompt: string;
  onClick(): void;
}

const RowButton = ({ hint, prompt, onClick, ...props }: RowButtonProps) => (
  <Tooltip content={hint}>
    <Button
      type="button"
      variant="ghost"
      size="xs"
      aria-label={`${hint}: ${prompt}`}
      className="min-w-6 px-1 font-normal text-muted-foreground hover:bg-selected hover:text-foreground"
      {...oncePerGesture(onClick)}
      {...props}
    />
  </Tooltip>
);
