// Shows comma- or tab-separated values as a grid.
import { useMemo } from 'react';
import { isTsv } from '@/ui/components/workspace/fileKinds';
import type { FileReadState } from '@/ui/components/workspace/fileQueries';
import { TruncatedFileNotice } from '../notices';
import { csvToTable } from './csvToTable';
import { DataTable } from './DataTable';
import { MAX_COLUMNS } from './tableModel';

interface CsvTableViewProps {
  filePath: string;
  /** The result of reading the file as text. Its content is null until the file has been read. */
  file: FileReadState;
}

export function CsvTableView({ filePath, file }: CsvTableViewProps) {
  const { content, failed, truncated, size, mimeType } = file;
  const delimiter = isTsv(filePath, mimeType) ? '\t' : '';
  const model = useMemo(() => csvToTable(content ?? '', { delimiter }), [content, delimiter]);
  if (failed) return <TruncatedFileNotice />;
  if (truncated) return <TruncatedFileNotice size={size} missing={size === 0} />;
  // Text that is a single, extremely long line has a column for each field.
  if (model.headers.length > MAX_COLUMNS) return <TruncatedFileNotice size={size} />;
  return <DataTable model={model} />;
}
