// A prompt in the form in which it crosses the bridge.
import type { FileAttachment } from '@/shared/types/attachment';
import type { MessageInput } from '@/shared/types/message';

/** What a send carries of a prompt: the text as it was typed, and what is attached. */
export const buildMessageInput = (text: string, attachments: readonly FileAttachment[] = []): MessageInput => ({
  text,
  ...(attachments.length > 0 && { attachments: [...attachments] }),
});
