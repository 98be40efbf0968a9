// A path on one line. Where room is short it is cut at its start, for its end says the most.
import type { ReactNode } from 'react';
import { cn } from './cn';

interface PathTextProps {
  path: string;
  className?: string;
  /** The path with marks in it. */
  children?: ReactNode;
}

export const PathText = ({ path, className, children = path }: PathTextProps) => (
  <span dir="rtl" title={path} className={cn('block min-w-0 truncate text-left', className)}>
    <bdi dir="ltr">{children}</bdi>
  </span>
);
