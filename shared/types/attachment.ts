// A message's attachments, and the limits that both sides enforce.
import { z } from 'zod';

export const MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024;
/** Inline text must be shorter than this. Longer text is attached by reference. */
export const MAX_ATTACHMENT_CONTENT_CHARS = 64_000;
export const DEFAULT_PASTED_FILE_NAME = 'pasted-file';

export const fileAttachmentSchema = z.object({
  path: z.string().min(1),
  startLine: z.number().int().positive().optional(),
  endLine: z.number().int().positive().optional(),
  content: z
    .string()
    .refine((text) => text.length < MAX_ATTACHMENT_CONTENT_CHARS, {
      // A function, because `toLocaleString` is slow on its first call, and every process loads this file.
      error: () =>
        `attachment content exceeds the ${MAX_ATTACHMENT_CONTENT_CHARS.toLocaleString('en-US')}-character cap; ` +
        'attach the file by reference instead',
    })
    .optional(),
  mimeType: z.string().optional(),
  /** Inline bytes of an image, encoded in Base64. */
  data: z.string().optional(),
  /** The stored blob that contains the bytes. */
  blobId: z.string().min(1).optional(),
  name: z.string().min(1).optional(),
  size: z.number().int().nonnegative().optional(),
});

export type FileAttachment = z.infer<typeof fileAttachmentSchema>;
