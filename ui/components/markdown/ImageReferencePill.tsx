// A reference to one of the images that are attached to a prompt, in messages and in the composer.
import { TriangleAlert } from 'lucide-react';
import { useState, type KeyboardEvent, type SyntheticEvent } from 'react';
import { COPY_TEXT_ATTR } from '@/shared/constants/app';
import type { FileAttachment } from '@/shared/types/attachment';
import { attachmentDisplayName, attachmentImageSrc, isImageAttachment } from '@/shared/utils/attachments';
import { imageReferenceToken } from '@/shared/utils/imageReferences';
import { cn } from '@/ui/foundation/kit/cn';
import { openLightboxAtAttachment } from '@/ui/foundation/stores/lightboxStore';

// Not a flex box, because a copy would put each of its items on a separate line.
const PILL = cn(
  'inline-block max-w-full overflow-clip rounded-md border border-border-emphasis pr-1.5 pl-0.5',
  'text-sm/4.5 font-normal text-ellipsis whitespace-nowrap not-italic',
);
const OPENS = 'cursor-zoom-in transition-colors hover:border-accent';
const PICTURE = 'mr-1 inline-block size-4 align-[-3.5px] select-none';
const AS_TEXT = { [COPY_TEXT_ATTR]: '' };

/** If the picture can't be loaded, shows an icon instead of the browser's broken image. */
function Thumbnail({ src }: { src: string }) {
  const [failedSrc, setFailedSrc] = useState<string>();
  if (src === failedSrc) return <TriangleAlert aria-hidden className={cn(PICTURE, 'p-0.5 text-muted-foreground')} />;
  return (
    <img
      src={src}
      alt=""
      draggable={false}
      onError={() => setFailedSrc(src)}
      className={cn(PICTURE, 'rounded-sm object-cover')}
    />
  );
}

interface ImageReferencePillProps {
  /** The image's position in `images`, starting at 1. */
  number: number;
  token: string;
  images: readonly FileAttachment[];
  className?: string;
  /** Use a span in an editor, which then treats the pill as a single unit. It opens the image only through `onOpen`. */
  as?: 'button' | 'span';
  onOpen?(): void;
  ariaLabel?: string;
}

export function ImageReferencePill({
  number,
  token,
  images,
  className,
  as = 'button',
  onOpen,
  ariaLabel,
}: ImageReferencePillProps) {
  const attachment = images[number - 1];
  const src = attachment && isImageAttachment(attachment) ? attachmentImageSrc(attachment) : undefined;
  const name = attachment ? attachmentDisplayName(attachment) : imageReferenceToken(number);
  const label = ariaLabel ?? `Image ${number}: ${name}`;
  const content = (
    <>
      {src && <Thumbnail src={src} />}
      {token}
    </>
  );
  const look = cn(PILL, 'bg-surface', !src && 'pl-1.5');

  if (as === 'button' && attachment && src) {
    return (
      <button
        type="button"
        title={`${name} — open preview`}
        aria-label={label}
        onClick={() => openLightboxAtAttachment(images, attachment)}
        className={cn(look, OPENS, 'select-text', className)}
        {...AS_TEXT}
      >
        {content}
      </button>
    );
  }

  const opens = as === 'span' && onOpen !== undefined;
  const open = (event: SyntheticEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onOpen?.();
  };
  const asButton = opens && {
    role: 'button',
    tabIndex: 0,
    'aria-label': label,
    // The editor keeps the focus, and receives it again when the lightbox closes.
    onMouseDown: (event: SyntheticEvent) => event.preventDefault(),
    onClick: open,
    onKeyDown(event: KeyboardEvent) {
      if (event.key === 'Enter' || event.key === ' ') open(event);
    },
  };
  return (
    <span
      contentEditable={false}
      title={name}
      className={cn(look, opens && OPENS, className)}
      {...asButton}
      {...AS_TEXT}
    >
      {content}
    </span>
  );
}

interface MissingImageReferencePillProps {
  number: number;
  token?: string;
  className?: string;
}

export const MissingImageReferencePill = ({ number, token, className }: MissingImageReferencePillProps) => (
  <span
    role="img"
    contentEditable={false}
    aria-label={`Image ${number} missing`}
    title={`${imageReferenceToken(number)} — image data missing`}
    className={cn(PILL, 'border-dashed text-muted-foreground', className)}
    {...AS_TEXT}
  >
    <TriangleAlert aria-hidden className={cn(PICTURE, 'p-0.5')} />
    {token ?? imageReferenceToken(number)}
  </span>
);
