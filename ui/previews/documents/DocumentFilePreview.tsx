// A word-processing file, converted to Markdown.
import { DocumentUnavailableNotice } from '../notices';
import type { FilePreviewProps } from '../previewProps';

interface DocumentFilePreviewProps extends FilePreviewProps {
  /** Long lines wrap. */
  wrap: boolean;
}

export const DocumentFilePreview = ({ onOpenExternal }: DocumentFilePreviewProps) => (
  <DocumentUnavailableNotice onOpenExternal={onOpenExternal} />
);
