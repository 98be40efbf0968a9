// Lists the queued prompts, which wait for the running turn to end, above the composer's text.
import { CornerDownRight, Paperclip, Pencil, Trash2 } from 'lucide-react';
import type { QueuedMessage } from '@/shared/types/session';
import { partitionAttachments } from '@/shared/utils/attachments';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { AttachmentThumbs } from '@/ui/composer/attachments';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { SettlingButtons } from '@/ui/foundation/kit/SettlingButtons';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { HeaderList } from './HeaderList';

interface RowActions {
  /** Whether the agent accepts prompts during a turn. */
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
  if (queuedMessages.length === 0) return null;
  return (
    <HeaderList summary={`${queuedMessages.length} queued`} label="Queued messages">
      {queuedMessages.map((message) => (
        <QueuePillRow key={message.id} message={message} {...actions} />
      ))}
    </HeaderList>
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
  const hasAttachments = message.attachments.length > 0;
  const { imageAttachments, textAttachments } = partitionAttachments(message.attachments);
  return (
    <li className="group flex h-8 items-center gap-2 rounded-md px-2 hover:bg-hover">
      <span title={prompt} className="min-w-0 flex-1 truncate">
        {prompt}
      </span>
      <AttachmentThumbs images={imageAttachments} size="mini" />
      {textAttachments.length > 0 && (
        <span className="flex items-center gap-0.5 text-xs text-muted-foreground">
          <Paperclip aria-hidden className="size-3.5" />
          {textAttachments.length}
        </span>
      )}
      <SettlingButtons
        className={cn(
          'flex items-center gap-0.5 opacity-0 transition-opacity',
          'group-focus-within:opacity-100 group-hover:opacity-100 [@media(hover:none)]:opacity-100',
        )}
      >
        {canSteer && (
          <RowButton
            hint="Steer into the running turn"
            prompt={prompt}
            disabled={!turnRunning || hasAttachments}
            whyNot={hasAttachments ? "Attachments can't be added to a running turn" : undefined}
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
      </SettlingButtons>
    </li>
  );
}

interface RowButtonProps extends React.ComponentProps<'button'> {
  hint: string;
  /** The tooltip of a disabled button. */
  whyNot?: string;
  prompt: string;
  onClick(): void;
}

const RowButton = ({ hint, whyNot, prompt, onClick, ...props }: RowButtonProps) => (
  <Tooltip content={whyNot ?? hint}>
    {/* A disabled button receives no pointer events, so the tooltip needs this element. */}
    <span className="flex">
      <Button
        variant="ghost"
        size="xs"
        aria-label={`${hint}: ${prompt}`}
        aria-description={whyNot}
        className="min-w-6 px-1 font-normal text-muted-foreground hover:bg-selected hover:text-foreground"
        {...oncePerGesture(onClick)}
        {...props}
      />
    </span>
  </Tooltip>
);
