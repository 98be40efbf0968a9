// A table: a worksheet of a workbook, or a text of separated values.
import { Sheet } from 'lucide-react';
import type { FileReadState } from '@/ui/components/workspace/fileQueries';
import { PreviewUnavailableNotice } from '../notices';
import type { FilePreviewProps } from '../previewProps';

interface TableFilePreviewProps extends FilePreviewProps {
  /** The file as it was read for its text. */
  file: FileReadState;
}

export const TableFilePreview = ({ onOpenExternal }: TableFilePreviewProps) => (
  <PreviewUnavailableNotice
    icon={<Sheet />}
    message="This spreadsheet can't be previewed here."
    onOpenExternal={onOpenExternal}
  />
);
