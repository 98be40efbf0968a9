// The attachment record that a message carries, and the limits that both halves hold it to.
import { z } from 'zod';

export const MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024;
/** Inline text must stay below this many characters; longer text is attached by reference. */
export const MAX_ATTACHMENT_CONTENT_CHARS = 64_000;
export const DEFAULT_PASTED_FILE_NAME = 'pasted-file';

export const fileAttachmentSchema = z.object({
  path: z.string().min(1),
  startLine: z.number().int().positive().optional(),
  endLine: z.number().int().positive().optional(),
  content: z
    .string()
    .refine((text) => text.length < MAX_ATTACHMENT_CONTENT_CHARS, {
      // A function, because formatting the first number takes long and every process loads this file.
      error: () =>
        `attachment content exceeds the ${MAX_ATTACHMENT_CONTENT_CHARS.toLocaleString('en-US')}-character cap; ` +
        'attach the file by reference instead',
    })
    .optional(),
  mimeType: z.string().optional(),
  /** Inline bytes in Base64 (images). */
  data: z.string().optional(),
  /** The stored blob that holds the bytes. */
  blobId: z.string().min(1).optional(),
  name: z.string().min(1).optional(),
  size: z.number().int().nonnegative().optional(),
});

export type FileAttachment = z.infer<typeof fileAttachmentSchema>;
