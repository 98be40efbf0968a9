// The tree of a session's folder. The folder may contain thousands of files, so only the rows near the visible part are
// rendered.
import { ChevronDown, ChevronRight, File, Folder, FolderOpen } from 'lucide-react';
import { memo, useCallback, useLayoutEffect, useMemo, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { readAhead } from '@/ui/components/workspace/fileQueries';
import { cn } from '@/ui/foundation/kit/cn';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { rowStopProps, useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useRowsInView } from '@/ui/foundation/kit/useRowsInView';
import { useWorkPanelExplorerStore } from '@/ui/foundation/panel/explorerStore';
import { restoreFilesTreeScroll, setFilesTreeScroll } from '@/ui/foundation/panel/filesTreeScroll';
import { useTreeRows, type TreeRow } from './treeRows';

const ROW_HEIGHT = 26;

interface NodeProps {
  row: TreeRow;
  index: number;
  isSelected: boolean;
  /** Whether the Tab key stops at this row. */
  isStop: boolean;
}

interface RowButtonProps extends NodeProps {
  icons: ReactNode;
  onPointerDown?: () => void;
  onClick(): void;
  onDoubleClick?: () => void;
}

const RowButton = ({ row, index, isSelected, isStop, icons, ...handlers }: RowButtonProps) => (
  <button
    type="button"
    data-row={row.path}
    title={row.name}
    {...rowStopProps(isStop)}
    aria-expanded={row.type === 'dir' ? row.isExpanded : undefined}
    aria-current={isSelected || undefined}
    {...handlers}
    style={{ top: index * ROW_HEIGHT, height: ROW_HEIGHT, paddingLeft: row.depth * 12 + 8 }}
    className={cn(
      'absolute inset-x-0 flex contain-strict items-center gap-1.5 rounded-md pr-2 text-left -outline-offset-2',
      isSelected ? 'bg-selected' : 'hover:bg-hover',
    )}
  >
    {icons}
    <span className="truncate">{row.name}</span>
  </button>
);

const DirectoryNode = memo(function DirectoryNode({
  onToggle,
  ...props
}: NodeProps & { onToggle(path: string): void }) {
  const { path, isExpanded, isLoading } = props.row;
  const Chevron = isExpanded ? ChevronDown : ChevronRight;
  const FolderIcon = isExpanded ? FolderOpen : Folder;
  const icons = (
    <>
      {isLoading ? <Spinner size="sm" /> : <Chevron className="size-3 text-muted-foreground" />}
      <FolderIcon className="size-3.5 text-muted-foreground" />
    </>
  );
  return <RowButton {...props} icons={icons} onClick={() => onToggle(path)} />;
});

type OpenMode = 'preview' | 'pinned';

const FileNode = memo(function FileNode({
  cwd,
  onOpen,
  ...props
}: NodeProps & { cwd: string; onOpen(path: string, mode: OpenMode): void }) {
  const { path } = props.row;
  return (
    <RowButton
      {...props}
      icons={<File className="ml-4.5 size-3.5 text-muted-foreground" />}
      // Start to read now, so that the text is there when the button is released.
      onPointerDown={() => readAhead(cwd, path)}
      onClick={() => onOpen(path, 'preview')}
      onDoubleClick={() => onOpen(path, 'pinned')}
    />
  );
});

interface FileTreeViewProps {
  cwd: string;
  sessionId: string;
  selectedPath: string | undefined;
  onSelect(path: string): void;
  onOpen(path: string, mode: OpenMode): void;
}

/** Use the session as its key. */
export function FileTreeView({ cwd, sessionId, selectedPath, onSelect, onOpen }: FileTreeViewProps) {
  const { rows, isComplete } = useTreeRows(cwd, sessionId);
  const paths = useMemo(() => rows.map(({ path }) => path), [rows]);
  const selectedIndex = selectedPath === undefined ? -1 : paths.indexOf(selectedPath);
  const { stopIndex, focusRow, listProps } = useRowFocus(paths, selectedPath, { noAutoScroll: true });
  const rootRef = useRef<HTMLDivElement>(null);

  /**
   * The selected row that was already scrolled into view, or that the user has clicked. It must not move under the
   * pointer.
   */
  const seenSelection = useRef<string>(undefined);
  useLayoutEffect(() => {
    if (selectedIndex < 0 || seenSelection.current === selectedPath) return;
    seenSelection.current = selectedPath;
    rootRef.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });
  }, [selectedIndex, selectedPath]);

  const isRestored = useRef(false);
  useLayoutEffect(() => {
    // Until every open folder has been listed, the tree may be too short for the stored scroll position.
    if (isRestored.current || rows.length === 0) return;
    isRestored.current = isComplete;
    restoreFilesTreeScroll(sessionId, rootRef.current!);
  }, [sessionId, rows, isComplete]);

  // These two rows always have an element: the first one for the keyboard, and the second one for scrolling it into
  // view.
  const renderedIndexes = useRowsInView(listProps.ref, rows.length, ROW_HEIGHT, [stopIndex, selectedIndex]);

  const toggleDir = useCallback(
    (path: string) => useWorkPanelExplorerStore.getState().toggleDir(sessionId, path),
    [sessionId],
  );
  const openFile = useCallback(
    (path: string, mode: OpenMode) => {
      seenSelection.current = path;
      onSelect(path);
      onOpen(path, mode);
    },
    [onSelect, onOpen],
  );

  /** The right arrow key goes into a folder, and the left one out of it. */
  const onKeyDown = (event: KeyboardEvent) => {
    const row = rows[stopIndex];
    const opens = event.key === 'ArrowRight';
    if (!row || (!opens && event.key !== 'ArrowLeft')) return listProps.onKeyDown(event);
    event.preventDefault();
    if (row.type === 'dir' && row.isExpanded !== opens) return toggleDir(row.path);
    const next = opens
      ? rows[stopIndex + 1]?.depth === row.depth + 1
        ? stopIndex + 1
        : -1
      : rows.findLastIndex(({ depth }, index) => index < stopIndex && depth < row.depth);
    if (next >= 0) focusRow(next);
  };

  return (
    <div ref={rootRef} className="min-h-0 flex-1">
      <div
        data-files-scroll=""
        className="h-full scroll-py-1 overflow-y-auto px-1 pb-1"
        onScroll={({ currentTarget: { scrollTop } }) => {
          if (isRestored.current) setFilesTreeScroll(sessionId, scrollTop);
        }}
      >
        <div {...listProps} onKeyDown={onKeyDown} className="relative" style={{ height: rows.length * ROW_HEIGHT }}>
          {renderedIndexes.map((index) => {
            const row = rows[index]!;
            const node = { row, index, isSelected: index === selectedIndex, isStop: index === stopIndex };
            return row.type === 'dir' ? (
              <DirectoryNode key={row.path} {...node} onToggle={toggleDir} />
            ) : (
              <FileNode key={row.path} {...node} cwd={cwd} onOpen={openFile} />
            );
          })}
        </div>
      </div>
    </div>
  );
}
