// The chips for a draft's attachments: references to images, and "islands" for other files, which add nothing to the
// text.
import type { NodeKey } from 'lexical';
import { createContext, use } from 'react';
import type { FileAttachment } from '@/shared/types/attachment';
import { attachmentKey, isImageAttachment, isStored } from '@/shared/utils/attachments';
import { imageReferenceToken, parseImageReferenceTags } from '@/shared/utils/imageReferences';
import { ImageReferencePill, MissingImageReferencePill } from '@/ui/components/markdown/ImageReferencePill';
import { currentPath } from '@/ui/foundation/session/draftAttachments';
import { openLightboxAtAttachment } from '@/ui/foundation/stores/lightboxStore';
import { FileAttachmentPill } from '../../attachments';
import { ChipFrame } from './InlineObjectChip';

interface ComposerAttachments {
  attachments: readonly FileAttachment[];
  removeAttachment(key: string): void;
}

/** The composer provides this context around its editor. */
export const ComposerAttachmentsContext = createContext<ComposerAttachments | null>(null);

export function ImageRefChip({ nodeKey, tag }: { nodeKey: NodeKey; tag: string }) {
  const images = use(ComposerAttachmentsContext)?.attachments.filter(isImageAttachment) ?? [];
  const number = parseImageReferenceTags(tag)[0]?.number;
  if (number === undefined) return <span title={tag}>{tag}</span>;
  const image = images[number - 1];
  return (
    <ChipFrame nodeKey={nodeKey} className="mt-px">
      {image ? (
        <ImageReferencePill
          as="span"
          number={number}
          token={imageReferenceToken(number)}
          images={images}
          onOpen={isStored(image) ? () => openLightboxAtAttachment(images, image) : undefined}
        />
      ) : (
        <MissingImageReferencePill number={number} />
      )}
    </ChipFrame>
  );
}

interface FileIslandChipProps {
  nodeKey: NodeKey;
  attachmentId?: string;
  displayLabel?: string;
}

export function FileIslandChip({ nodeKey, attachmentId, displayLabel }: FileIslandChipProps) {
  const draft = use(ComposerAttachmentsContext);
  const key = attachmentId && currentPath(attachmentId);
  const attachment = draft?.attachments.find((candidate) => attachmentKey(candidate) === key);
  if (!draft || !attachment) return <span title={displayLabel}>{displayLabel}</span>;
  return (
    <ChipFrame nodeKey={nodeKey} className="mx-0.5 mt-px max-w-[calc(100%-0.25rem)]">
      <FileAttachmentPill
        attachment={attachment}
        displayedAttachments={draft.attachments}
        onRemove={isImageAttachment(attachment) ? undefined : draft.removeAttachment}
        className="h-5 px-1.5"
      />
    </ChipFrame>
  );
}
