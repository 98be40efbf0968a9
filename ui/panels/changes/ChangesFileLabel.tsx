// A changed file's name and folder. If there isn't enough space, the folder is truncated first. Both keep their ends,
// which tell the files of a project apart.
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { MiddleEllipsisText } from '@/ui/foundation/kit/MiddleEllipsisText';
import { PathText } from '@/ui/foundation/kit/PathText';

interface FilePlace {
  name: string;
  /** Empty for a file at the top level. */
  dir: string;
}

/** Git lists a repository inside the folder as one entry, whose path ends with a slash. */
export const isFolder = (path: string): boolean => path.endsWith('/');

/** `dir` ends with its slash. */
export function splitPath(path: string): FilePlace {
  const start = path.lastIndexOf('/', path.length - 2) + 1;
  return { name: path.slice(start), dir: path.slice(0, start) };
}

export const ChangesFileLabel = ({ name, dir }: FilePlace) => (
  <span className="flex min-w-0 items-baseline gap-2">
    <span className="flex min-w-8 overflow-hidden font-medium text-foreground">
      <MiddleEllipsisText text={showInvisibleCharacters(name)} />
    </span>
    {dir && <PathText path={dir} className="shrink-1000000 text-xs text-muted-foreground" />}
  </span>
);
