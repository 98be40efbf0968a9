// The rows of one file's diff, in a box that scrolls. A file can have any length, so the rows are rendered page by page
// as they come into view.
import { memo } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { collapseContext, type DiffLine } from '@/ui/components/diff/lineDiff';
import { cn } from '@/ui/foundation/kit/cn';
import { Page } from '../layout/Pages';
import { LongText } from './LongText';

const PAGE_ROWS = 100;
const ROW_PX = 20;

export const DiffRows = memo(function DiffRows({ lines, label }: { lines: readonly DiffLine[]; label: string }) {
  const rows = collapseContext(lines);
  const digits = String(rows.reduce((highest, { ln }) => Math.max(highest, ln || 0), 0)).length;
  const pages = Array.from({ length: Math.ceil(rows.length / PAGE_ROWS) }, (_, index) =>
    rows.slice(index * PAGE_ROWS, (index + 1) * PAGE_ROWS),
  );
  if (rows.length === 0) return null;
  return (
    <div className="mt-1 overflow-hidden rounded-lg border bg-code">
      <pre
        role="group"
        aria-label={label}
        style={{ ['--digits' as string]: `${digits}ch` }}
        className="max-h-64 overflow-y-auto rounded-[inherit] py-1.5 font-mono text-xs leading-5 wrap-anywhere whitespace-pre-wrap [tab-size:4] -outline-offset-2"
      >
        {pages.map((page, index) => (
          <Page key={index} isNear={index === 0} isOnly={pages.length === 1} height={page.length * ROW_PX} gap="">
            {(isPlain) => (isPlain ? page.map(({ code }) => code).join('\n') : page.map(renderLine))}
          </Page>
        ))}
      </pre>
    </div>
  );
});

const LOOKS = {
  add: { marker: '+', row: 'bg-success/12', mark: 'text-success', spoken: "after:sr-only after:content-['_added']" },
  del: {
    marker: '-',
    row: 'bg-destructive/10',
    mark: 'text-destructive',
    spoken: "after:sr-only after:content-['_removed']",
  },
  ctx: { marker: ' ', row: 'text-muted-foreground', mark: '', spoken: '' },
} as const;

function renderLine({ type, ln, code, count = 0 }: DiffLine, index: number) {
  if (type === 'collapse') {
    return (
      <div key={index} className="my-1 bg-hover py-0.5 pl-3 font-sans text-muted-foreground select-none">
        {`${count} unmodified lines`}
      </div>
    );
  }
  const { marker, row, mark, spoken } = LOOKS[type];
  return (
    <div key={index} className={cn('flex gap-2 px-3', row)}>
      <span
        className={cn(
          'relative w-(--digits) shrink-0 text-right whitespace-nowrap text-muted-foreground select-none',
          spoken,
        )}
      >
        {ln}
      </span>
      <span aria-hidden className={cn('w-[1ch] shrink-0 select-none', mark)}>
        {marker}
      </span>
      <span className="min-w-0 flex-1">
        {/* Without a line break, a copy would skip the empty row. */}
        {code === '' ? <br /> : <LongText>{showInvisibleCharacters(code)}</LongText>}
      </span>
    </div>
  );
}
