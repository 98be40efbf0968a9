// A PDF file, page below page or one at a time.
import { FileText } from 'lucide-react';
import { PreviewUnavailableNotice } from '../notices';
import type { FilePreviewProps } from '../previewProps';

export const PdfFilePreview = ({ onOpenExternal }: FilePreviewProps) => (
  <PreviewUnavailableNotice
    icon={<FileText />}
    message="This PDF can't be previewed here."
    onOpenExternal={onOpenExternal}
  />
);
