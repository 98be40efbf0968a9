// Shows attachments in the composer and in messages: images as numbered thumbnails, all other files as pills.
import { FileText, TriangleAlert, X } from 'lucide-react';
import { useState } from 'react';
import type { FileAttachment } from '@/shared/types/attachment';
import {
  attachmentDisplayName,
  attachmentImageSrc,
  attachmentKey,
  isImageAttachment,
  isStored,
} from '@/shared/utils/attachments';
import { cn } from '@/ui/foundation/kit/cn';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { openLightboxAtAttachment } from '@/ui/foundation/stores/lightboxStore';

interface Removable {
  attachment: FileAttachment;
  onRemove?(key: string): void;
}

const SIZES = {
  md: { box: 'size-10 rounded-md', badge: 'bottom-0.5 left-0.5 rounded-sm px-1 text-[10px]/3.5' },
  mini: { box: 'size-5.5 rounded-sm', badge: 'bottom-0 left-0 rounded-tr-sm px-0.5 text-[9px]/2.5' },
} as const;

interface AttachmentThumbProps extends Removable {
  /** The image's number among the images of the prompt, starting at 1. */
  number: number;
  size?: keyof typeof SIZES;
  /** The images that the user can browse in the lightbox. */
  lightboxImages: readonly FileAttachment[];
}

interface AttachmentThumbsProps extends Pick<AttachmentThumbProps, 'size' | 'onRemove'> {
  images: readonly FileAttachment[];
}

export const AttachmentThumbs = ({ images, ...options }: AttachmentThumbsProps) =>
  images.map((image, index) => (
    <AttachmentThumb key={image.path} attachment={image} number={index + 1} lightboxImages={images} {...options} />
  ));

function AttachmentThumb({ attachment, number, size = 'md', lightboxImages, onRemove }: AttachmentThumbProps) {
  const name = attachmentDisplayName(attachment);
  const src = isImageAttachment(attachment) ? attachmentImageSrc(attachment) : undefined;
  const [failedSrc, setFailedSrc] = useState<string>();
  const { box, badge } = SIZES[size];
  return (
    <span className="group relative inline-flex shrink-0">
      {src && src !== failedSrc ? (
        <button
          type="button"
          aria-label={`Image #${number}: ${name}`}
          title={name}
          onClick={() => openLightboxAtAttachment(lightboxImages, attachment)}
          className={cn('relative cursor-zoom-in overflow-hidden border transition-colors hover:border-accent', box)}
        >
          <img
            src={src}
            alt=""
            draggable={false}
            onError={() => setFailedSrc(src)}
            className="checkerboard size-full object-cover"
          />
          <span aria-hidden className={cn('absolute bg-raised/85 text-foreground', badge)}>
            #{number}
          </span>
        </button>
      ) : !isStored(attachment) ? (
        <span title={name} className={cn('border bg-hover', box)} />
      ) : (
        <span
          role="img"
          aria-label={`${name} missing`}
          title={`${name} — image data missing`}
          className={cn(
            'flex flex-col items-center justify-center border border-dashed',
            'border-border-emphasis text-[9px]/3 text-muted-foreground',
            box,
          )}
        >
          <TriangleAlert className="size-3.5" />
          {size === 'md' && 'missing'}
        </span>
      )}
      {onRemove && <RemoveBadge attachment={attachment} name={name} onRemove={onRemove} />}
    </span>
  );
}

interface RemoveButtonProps extends Required<Removable> {
  /** The name under which the attachment is shown. */
  name: string;
  className?: string;
}

function RemoveButton({ attachment, name, onRemove, className }: RemoveButtonProps) {
  const label = `Remove ${name}`;
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      // The button is about to disappear, and the focus must not leave the prompt with it.
      onMouseDown={(event) => event.preventDefault()}
      {...oncePerGesture(() => onRemove(attachmentKey(attachment)))}
      className={cn(
        'grid size-4 place-items-center rounded-full text-muted-foreground',
        'transition-colors hover:text-foreground [&_.lucide]:size-3',
        className,
      )}
    >
      <X />
    </button>
  );
}

export const RemoveBadge = (props: RemoveButtonProps) => (
  <RemoveButton
    {...props}
    className={cn(
      'absolute -top-1.5 -right-1.5 border border-border-emphasis bg-raised opacity-0 transition-opacity',
      'group-hover:opacity-100 focus-visible:opacity-100 [@media(hover:none)]:opacity-100',
    )}
  />
);

interface FileAttachmentPillProps extends Removable {
  /** The attachments shown beside this one, so that equal names can be distinguished. */
  displayedAttachments?: readonly FileAttachment[];
  className?: string;
}

export function FileAttachmentPill({ attachment, displayedAttachments, onRemove, className }: FileAttachmentPillProps) {
  const name = attachmentDisplayName(attachment, displayedAttachments);
  return (
    <span
      title={name}
      className={cn(
        'inline-flex h-7 min-w-0 items-center gap-1.5 rounded-md border border-border-emphasis px-2 text-sm',
        className,
      )}
    >
      <FileText aria-hidden className="size-3.5 text-muted-foreground" />
      <span className="max-w-37.5 truncate">{name}</span>
      {onRemove && <RemoveButton {...{ attachment, name, onRemove }} className="-mr-2 -ml-1 h-full w-6 shrink-0" />}
    </span>
  );
}
