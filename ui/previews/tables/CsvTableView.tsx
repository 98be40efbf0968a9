// Separated values as a grid.
import { useMemo } from 'react';
import { isTsv } from '@/ui/components/workspace/fileKinds';
import type { FileReadState } from '@/ui/components/workspace/fileQueries';
import { TruncatedFileNotice } from '../notices';
import { csvToTable } from './csvToTable';
import { DataTable } from './DataTable';

interface CsvTableViewProps {
  filePath: string;
  /** As it was read for its text, which is null until then. */
  file: FileReadState;
}

export function CsvTableView({ filePath, file }: CsvTableViewProps) {
  const { content, failed, truncated, size, mimeType } = file;
  const delimiter = isTsv(filePath, mimeType) ? '\t' : '';
  const model = useMemo(() => csvToTable(content ?? '', { delimiter }), [content, delimiter]);
  if (failed) return <TruncatedFileNotice />;
  if (truncated) return <TruncatedFileNotice size={size} missing={size === 0} />;
  return <DataTable model={model} />;
}
