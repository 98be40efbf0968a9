// Shows a table: the worksheets of a workbook, or text with separated values.
import { Sheet } from 'lucide-react';
import { isLegacySheet, isSheet } from '@/ui/components/workspace/fileKinds';
import type { FileReadState } from '@/ui/components/workspace/fileQueries';
import { loadable } from '@/ui/foundation/kit/loadable';
import { PreviewUnavailableNotice } from '../notices';
import type { FilePreviewProps } from '../previewProps';
import { SheetTableView } from './SheetTableView';

interface TableFilePreviewProps extends FilePreviewProps {
  /** The result of reading the file as text. */
  file: FileReadState;
}

// Loaded separately, because workbooks don't need the parser for separated values.
const CsvTableView = loadable(async () => (await import('./CsvTableView')).CsvTableView);

export function TableFilePreview({ cwd, filePath, inactive, mimeType, onOpenExternal, file }: TableFilePreviewProps) {
  if (isSheet(filePath, mimeType)) return <SheetTableView {...{ cwd, filePath, inactive, onOpenExternal }} />;
  if (!isLegacySheet(filePath, mimeType)) return <CsvTableView filePath={filePath} file={file} />;
  return (
    <PreviewUnavailableNotice
      icon={<Sheet />}
      message="This spreadsheet can't be previewed here."
      onOpenExternal={onOpenExternal}
    />
  );
}
