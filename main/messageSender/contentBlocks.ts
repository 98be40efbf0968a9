// Builds a message in the form that the agent receives: the text with a tag for each attached file or excerpt, then the
// images.
import type { ContentBlock } from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import type { FileAttachment } from '@/shared/types/attachment';
import type { MessageInput } from '@/shared/types/message';
import { partitionAttachments } from '@/shared/utils/attachments';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';

const log = createLogger('messageSender.contentBlocks');

/** Never returns an empty list: an empty message becomes one empty text block. */
export function buildAcpContentBlocks(
  { text, attachments = [] }: MessageInput,
  supportsImages: boolean,
): ContentBlock[] {
  const { imageAttachments, textAttachments } = partitionAttachments(attachments);
  const fullText = [imageReferenceWireText(text), ...textAttachments.map(attachmentTag)].join('\n');
  const blocks: ContentBlock[] = /\S/.test(fullText) ? [{ type: 'text', text: fullText }] : [];
  if (supportsImages) {
    for (const { mimeType = '', data = '' } of imageAttachments) {
      const bytes = stripDataUriHeader(data);
      if (bytes) blocks.push({ type: 'image', mimeType, data: bytes });
    }
  } else if (imageAttachments.length > 0) {
    log.warn(`${imageAttachments.length} image attachment(s) skipped: provider does not support images`);
  }
  return blocks.length > 0 ? blocks : [{ type: 'text', text: '' }];
}

const stripDataUriHeader = (data: string): string =>
  data.startsWith('data:') ? data.slice(data.indexOf(',') + 1) : data;

/** An excerpt is included in its tag; a tag without content names a file for the agent to read. */
function attachmentTag({ path, name, mimeType, startLine, endLine, content }: FileAttachment): string {
  const lines =
    startLine === undefined ? undefined : endLine === undefined ? `${startLine}` : `${startLine}-${endLine}`;
  const attributes = Object.entries({ path, name, type: mimeType, lines })
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => ` ${key}="${escapeXml(value ?? '')}"`)
    .join('');
  return content === undefined
    ? `<attachment${attributes}/>`
    : `<attachment${attributes}>${escapeXml(content)}</attachment>`;
}

export const escapeXml = (text: string): string =>
  text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&apos;');
