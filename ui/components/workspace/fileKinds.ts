// Determines which type of file a path names, and what can show it. `mimeType` is the type that the main process found
// in the file; it is null until the file has been read.
import { getLowercaseExtension } from '@/shared/utils/attachments';
import { isTextMimeType } from '@/shared/utils/mimeTypes';

/** These ids are also stored in the user's preferences. */
export const RENDERER_IDS = ['code', 'markdown', 'document', 'pdf', 'slides', 'table', 'image'] as const;
export type RendererId = (typeof RENDERER_IDS)[number];

type FileKind = (filePath: string, mimeType: string | null) => boolean;

const hasExtension = (extensions: string, filePath: string): boolean => {
  const extension = getLowercaseExtension(filePath);
  return extension !== '' && extensions.split(' ').includes(extension);
};

/** Matches if either the MIME type or the extension does. */
const typeOrExtension =
  (types: readonly string[], extensions: string): FileKind =>
  (filePath, mimeType) =>
    (mimeType !== null && types.includes(mimeType)) || hasExtension(extensions, filePath);

/** Matches by the MIME type or, while that is unknown, by the extension. */
const typeThenExtension =
  (types: readonly string[], extensions: string): FileKind =>
  (filePath, mimeType) =>
    mimeType === null ? hasExtension(extensions, filePath) : types.includes(mimeType);

const OPEN_XML = 'application/vnd.openxmlformats-officedocument';

const isMarkdown = typeThenExtension(['text/markdown'], '.md .markdown');
export const isDocument = typeOrExtension(
  [
    `${OPEN_XML}.wordprocessingml.document`,
    'application/vnd.ms-word.document.macroEnabled.12',
    'application/vnd.oasis.opendocument.text',
    'application/msword',
    'application/rtf',
    'text/rtf',
  ],
  '.docx .docm .doc .odt .rtf',
);
const isPdf = typeOrExtension(['application/pdf'], '.pdf');
export const isPptx = typeOrExtension([`${OPEN_XML}.presentationml.presentation`], '.pptx');
/** Databases and certificates may have the extension ".key" too, so the type must match as well. */
export const isSlides: FileKind = (filePath, mimeType) =>
  isPptx(filePath, mimeType) || (mimeType === 'application/vnd.apple.keynote' && hasExtension('.key', filePath));
export const isSheet = typeOrExtension([`${OPEN_XML}.spreadsheetml.sheet`], '.xlsx');
export const isLegacySheet = typeOrExtension(['application/vnd.ms-excel'], '.xls');
const isTableText = typeThenExtension(['text/csv', 'text/tab-separated-values'], '.csv .tsv');
export const isTsv = typeThenExtension(['text/tab-separated-values'], '.tsv');
const isSvgImage = typeOrExtension(['image/svg+xml'], '.svg');
const isImage: FileKind = (filePath, mimeType) =>
  mimeType?.startsWith('image/') || hasExtension('.png .jpg .jpeg .gif .webp .bmp .ico .avif', filePath);

/** The first matching type of file decides. Its renderers are in order of preference. */
const RENDERERS: readonly (readonly [FileKind, readonly RendererId[]])[] = [
  [isMarkdown, ['markdown', 'code']],
  [isDocument, ['document']],
  [isPdf, ['pdf']],
  [isSlides, ['slides']],
  [isSheet, ['table']],
  [isLegacySheet, ['table']],
  [isTableText, ['table', 'code']],
  [isSvgImage, ['image', 'code']],
  [isImage, ['image']],
];

/** Never empty. The first one is the default. */
export const getAvailableRenderers = (filePath: string, mimeType: string | null): readonly RendererId[] =>
  RENDERERS.find(([isOfKind]) => isOfKind(filePath, mimeType))?.[1] ?? ['code'];

/** Whether the work panel can show the file. Any other file is opened by the operating system. */
export function canPreviewFile(filePath: string, mimeType: string | null): boolean {
  if (mimeType === null) return false;
  if (isDocument(filePath, mimeType) || isPdf(filePath, mimeType)) return true;
  if (isSlides(filePath, mimeType)) return isPptx(filePath, mimeType);
  if (isLegacySheet(filePath, mimeType)) return false;
  return isSheet(filePath, mimeType) || isImage(filePath, mimeType) || isTextMimeType(mimeType);
}
