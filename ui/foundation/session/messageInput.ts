// Builds a prompt in the form in which the bridge transfers it.
import type { FileAttachment } from '@/shared/types/attachment';
import type { MessageInput } from '@/shared/types/message';

export const buildMessageInput = (id: string, text: string, attachments: readonly FileAttachment[]): MessageInput => ({
  id,
  text,
  ...(attachments.length > 0 && { attachments: [...attachments] }),
});
