// Finds files to mention, and creates attachments from the files that the user chooses. Short text is included in the
// message, a file in the session's own folder is referenced, and everything else is copied into the blob store.
import fs from 'node:fs/promises';
import { z } from 'zod';
import { isSafeAttachmentMimeType } from '@/main/core/attachmentBlobStore';
import { requireResponsive } from '@/main/core/responsiveFolder';
import { addAllocBytes } from '@/main/core/diagnostics/memory/counters';
import { isEnoent } from '@/main/core/errors';
import { readLineRange } from '@/main/core/lineRange';
import {
  decodeText,
  FALLBACK_BINARY_MIME_TYPE,
  isBinaryFile,
  sniffBinaryMimeType,
  SNIFF_BYTES,
} from '@/main/workspace/mimeTypes';
import { type FileAttachment, MAX_ATTACHMENT_BYTES, MAX_ATTACHMENT_CONTENT_CHARS } from '@/shared/types/attachment';
import { isRemoteSession, type Session } from '@/shared/types/session';
import { basenamePath, getImageMimeType, REMOTE_FILE_REFUSAL } from '@/shared/utils/attachments';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { type Handlers, on } from './registerHandler';
import { resolveAndPersistSessionCwd, resolveDesignRoot } from './sessionWorkspace';
import type { IpcServices } from './services';

/** Text with more bytes than this is too long for a message, whatever its characters. */
const INLINE_BYTES = 3 * MAX_ATTACHMENT_CONTENT_CHARS;

const toContent = (bytes: Uint8Array): string => decodeText(Buffer.from(bytes)).replace(/^\uFEFF/, '');

const lineNumber = z.number().int().positive().optional();
const text = z.string().min(1);
const searchSchema = z.object({ query: z.string(), cwd: z.string().optional() });
const readFileSchema = z.object({ sessionId: text, path: text, startLine: lineNumber, endLine: lineNumber });
const readImageSchema = z.object({ sessionId: text, path: text });
const bytesSchema = (what: string) =>
  z
    .instanceof(Uint8Array)
    .refine((bytes) => bytes.length > 0, { message: `empty ${what} bytes` })
    .refine((bytes) => bytes.length <= MAX_ATTACHMENT_BYTES, { message: `${what} exceeds the 25 MB attachment limit` });
const stageImageSchema = z.object({ bytes: bytesSchema('image'), name: text, mimeType: text.optional() });
const stageFileSchema = z.object({ bytes: bytesSchema('file'), name: text });

type FileRequest = z.output<typeof readFileSchema>;

export function attachmentHandlers(services: IpcServices): Handlers {
  const { host, attachmentBlobStore, searchService } = services;
  return {
    searchFiles: on(searchSchema, ({ query, cwd }) => searchService.searchFiles(query, cwd)),
    readFileForAttachment: on(readFileSchema, (request) => readFileAttachment(services, request)),
    readImageForAttachment: on(readImageSchema, async (request) => {
      const { path } = request;
      await requireResponsive(path);
      const bytes = await host.fs.readFile(path);
      addAllocBytes('image_attachment', bytes.length);
      const named = getImageMimeType(path);
      if (!named) throw new Error(`readImageForAttachment: unsupported image type: ${path}`);
      const mimeType = await imageType(bytes, named);
      if (!isSafeAttachmentMimeType(mimeType)) return readFileAttachment(services, request);
      return { path, mimeType, blobId: await attachmentBlobStore.put(bytes, { mimeType, name: path }) };
    }),
    stageImageAttachment: on(stageImageSchema, async ({ bytes, name, mimeType: given }) => {
      addAllocBytes('image_attachment', bytes.length);
      const named = given && isSafeAttachmentMimeType(given) ? given : (getImageMimeType(name) ?? 'image/png');
      const mimeType = await imageType(bytes, named);
      return { blobId: await attachmentBlobStore.put(bytes, { mimeType, name }), mimeType };
    }),
    stageFileAttachment: on(stageFileSchema, (request) => stageFile(services, request)),
  };
}

/**
 * Many images have the wrong extension, such as a WebP image that was saved as ".jpg". The agent can't read an image whose
 * type is wrong.
 */
async function imageType(bytes: Uint8Array, named: string): Promise<string> {
  const found = await sniffBinaryMimeType(bytes);
  // An animated PNG is a PNG too.
  return found?.startsWith('image/') && found !== 'image/apng' ? found : named;
}

async function readFileAttachment(services: IpcServices, request: FileRequest): Promise<FileAttachment> {
  const { path, startLine, endLine } = request;
  const { readFile, stat } = services.host.fs;
  await requireResponsive(path);
  const { type } = await stat(path).catch((error: unknown) => {
    throw isEnoent(error) ? new Error('The file no longer exists.', { cause: error }) : error;
  });
  if (type === 'dir') throw new Error("It's a folder. Attach the files in it, or type its path in the prompt.");
  const head = await readFile(path, SNIFF_BYTES);
  if (await isBinaryFile(head)) {
    addAllocBytes('file_attachment', head.length);
    const mimeType = (await sniffBinaryMimeType(head)) ?? FALLBACK_BINARY_MIME_TYPE;
    return routeReferenceAttachment(services, request, mimeType);
  }
  const isExcerpt = startLine !== undefined || endLine !== undefined;
  const first = (startLine ?? 1) - 1;
  const count = endLine === undefined ? undefined : endLine - first;
  const text = await readLineRange(path, isExcerpt ? Infinity : INLINE_BYTES, first, count);
  const content = text && toContent(text);
  if (content !== null && content.length < MAX_ATTACHMENT_CONTENT_CHARS) return { path, ...lines(request), content };
  return routeReferenceAttachment(services, request, 'text/plain', text);
}

const lines = ({ startLine, endLine }: FileRequest) => ({
  ...(startLine !== undefined && { startLine }),
  ...(endLine !== undefined && { endLine }),
});

/**
 * The agent can read files in its own folder itself. Any other file is copied. The copy of an excerpt contains only its
 * lines. Without `text`, the whole file is read.
 */
async function routeReferenceAttachment(
  services: IpcServices,
  request: FileRequest,
  mimeType: string,
  text: Buffer | null = null,
): Promise<FileAttachment> {
  const { sessionStore, host, attachmentBlobStore } = services;
  const { sessionId, path } = request;
  const session = await sessionStore.get(sessionId);
  if (!session) throw new Error(`readFileForAttachment: unknown session: ${sessionId}`);
  if (isRemoteSession(session)) throw new Error(REMOTE_FILE_REFUSAL);
  const name = basenamePath(path);
  if (await isInside(await sessionWorkspaceCwd(services, session), path)) {
    const { size } = await host.fs.stat(path);
    return { path, mimeType, name, size, ...lines(request) };
  }
  const copied = text ?? (await host.fs.readFile(path));
  addAllocBytes('file_attachment', copied.length);
  const blobId = await attachmentBlobStore.put(copied, { mimeType, name });
  return { path, mimeType, blobId, name, size: copied.length, ...lines(request) };
}

/** Compares the real paths, so that a link can neither add a file to the folder nor remove one from it. */
async function isInside(folder: string, file: string): Promise<boolean> {
  try {
    return workspaceRelativePath(await fs.realpath(folder), await fs.realpath(file)) !== null;
  } catch {
    return false;
  }
}

async function sessionWorkspaceCwd(services: IpcServices, session: Session): Promise<string> {
  const stored = session.cwd?.trim();
  if (stored) return stored;
  if (session.scope === 'design') {
    const cwd = await resolveDesignRoot(services, session);
    await services.sessionStore.update(session.id, { cwd, isWorktree: false });
    return cwd;
  }
  const { cwd } = await resolveAndPersistSessionCwd(services, session);
  return cwd ?? '';
}

async function stageFile(
  { attachmentBlobStore }: IpcServices,
  { bytes, name }: z.output<typeof stageFileSchema>,
): Promise<FileAttachment> {
  const isBinary = await isBinaryFile(bytes);
  if (!isBinary && bytes.length < INLINE_BYTES) {
    const content = toContent(bytes);
    if (content.length < MAX_ATTACHMENT_CONTENT_CHARS) return { path: name, content };
  }
  addAllocBytes('file_attachment', bytes.length);
  const mimeType = isBinary ? ((await sniffBinaryMimeType(bytes)) ?? FALLBACK_BINARY_MIME_TYPE) : 'text/plain';
  const blobId = await attachmentBlobStore.put(bytes, { mimeType, name });
  return { path: attachmentBlobStore.blobPath(blobId), mimeType, blobId, name, size: bytes.length };
}
