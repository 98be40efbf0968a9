// A path on a single line. If there isn't enough room, the start is cut off, because the end says the most.
import type { ReactNode } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { cn } from './cn';
import { USER_CONTENT } from '../telemetry/capture/testIds';

interface PathTextProps {
  path: string;
  className?: string;
  /** The path with highlighted parts. */
  children?: ReactNode;
}

export function PathText({ path, className, children }: PathTextProps) {
  const shown = showInvisibleCharacters(path);
  return (
    <span {...USER_CONTENT} dir="rtl" title={shown} className={cn('block min-w-0 truncate text-left', className)}>
      <bdi dir="ltr">{children ?? shown}</bdi>
    </span>
  );
}
