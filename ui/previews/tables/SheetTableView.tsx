// Shows a workbook: the grid of one worksheet, and the names of all worksheets below it.
import { useEffect, useState } from 'react';
import { useReadBytes } from '@/ui/components/workspace/fileQueries';
import { Button } from '@/ui/foundation/kit/Button';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { DocumentUnavailableNotice } from '../notices';
import type { FilePreviewProps } from '../previewProps';
import { DataTable } from './DataTable';
import type { TableModel } from './tableModel';
import { loadWorkbook, type Workbook } from './workbook';

const NO_TABLE: TableModel = { headers: [], rows: [] };

/** Returns undefined while the bytes are being parsed, and null if they aren't a workbook. */
function useWorkbook(base64: string | null): Workbook | null | undefined {
  const [parsed, setParsed] = useState<{ base64: string; workbook: Workbook | null }>();
  useEffect(() => {
    if (!base64) return;
    let isCurrent = true;
    void loadWorkbook(base64)
      .catch(() => null)
      .then((workbook) => isCurrent && setParsed({ base64, workbook }));
    return () => {
      isCurrent = false;
    };
  }, [base64]);
  return parsed?.base64 === base64 ? parsed?.workbook : undefined;
}

export function SheetTableView({ cwd, filePath, inactive, onOpenExternal }: Omit<FilePreviewProps, 'mimeType'>) {
  const { base64, loading } = useReadBytes('sheet', cwd, filePath, !inactive);
  const workbook = useWorkbook(base64);
  if (loading) return <DataTable model={NO_TABLE} />;
  if (!base64 || workbook === null) return <DocumentUnavailableNotice onOpenExternal={onOpenExternal} />;
  if (!workbook) return <PaneNotice isDelayed>Parsing workbook…</PaneNotice>;
  return <Worksheets workbook={workbook} onOpenExternal={onOpenExternal} />;
}

interface WorksheetsProps extends Pick<FilePreviewProps, 'onOpenExternal'> {
  workbook: Workbook;
}

function Worksheets({ workbook: { sheetNames, sheets }, onOpenExternal }: WorksheetsProps) {
  const [sheetIndex, setSheetIndex] = useState(0);
  const model = sheets[sheetIndex];
  return (
    <div className="flex h-full flex-col">
      <div className="min-h-0 flex-1">
        {model ? (
          <DataTable key={sheetIndex} model={model} />
        ) : (
          <DocumentUnavailableNotice onOpenExternal={onOpenExternal} />
        )}
      </div>
      <SheetTabs sheetNames={sheetNames} sheetIndex={sheetIndex} onSelect={setSheetIndex} />
    </div>
  );
}

interface SheetTabsProps {
  sheetNames: readonly string[];
  sheetIndex: number;
  onSelect: (index: number) => void;
}

const SheetTabs = ({ sheetNames, sheetIndex, onSelect }: SheetTabsProps) =>
  sheetNames.length > 1 && (
    <div className="flex shrink-0 gap-1 overflow-x-auto border-t p-1.5">
      {sheetNames.map((name, index) => {
        const isSelected = index === sheetIndex;
        return (
          <Button
            key={name}
            variant={isSelected ? 'secondary' : 'ghost'}
            size="xs"
            aria-pressed={isSelected}
            className={isSelected ? undefined : 'text-muted-foreground'}
            onClick={() => onSelect(index)}
          >
            {name}
          </Button>
        );
      })}
    </div>
  );
