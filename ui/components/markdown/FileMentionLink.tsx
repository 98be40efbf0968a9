// A path that is mentioned in text. It becomes a link once the file has been found.
import { clsx } from 'clsx';
import { createContext, useContext, useEffect, useState, type ReactNode } from 'react';
import type { LineRange } from '@/ui/foundation/panel/fileRevealStore';
import { useActiveSessionCwd, useHasLocalFiles, useOpenFileRef } from '../workspace/openFile';
import { pathKindProbe } from '../workspace/pathProbe';
import { resolveMentionToFileRef } from './fileReferences';
import { LocalLink } from './LocalLink';

/** True inside a link, where a path doesn't become a link of its own. */
export const InsideLinkContext = createContext(false);

interface FileMentionLinkProps {
  /** As written in the text. */
  path: string;
  range?: LineRange;
  className?: string;
  children: ReactNode;
}

export function FileMentionLink({ path, range, className, children }: FileMentionLinkProps) {
  const isInsideLink = useContext(InsideLinkContext);
  const cwd = useActiveSessionCwd();
  const open = useOpenFileRef(cwd);
  const hasLocalFiles = useHasLocalFiles();
  const ref = hasLocalFiles ? resolveMentionToFileRef(path, range, cwd) : undefined;
  const fullPath = ref?.path;
  const [found, setFound] = useState(() => (fullPath && pathKindProbe.peek(fullPath) ? fullPath : undefined));

  useEffect(() => {
    if (!fullPath) return;
    let gone = false;
    void pathKindProbe.probe(fullPath, cwd).then(({ kind }) => {
      if (!gone && kind !== null) setFound(fullPath);
    });
    return () => {
      gone = true;
    };
  }, [fullPath, cwd]);

  // The session's files are on another machine and can't be opened here, so the path must not look like a link.
  if (!hasLocalFiles) return children;
  if (!ref || found !== fullPath || isInsideLink) return <span className={className}>{children}</span>;
  return (
    <LocalLink title={ref.path} onOpen={() => void open(ref)} className={clsx('markdown-mention', className)}>
      <InsideLinkContext value>{children}</InsideLinkContext>
    </LocalLink>
  );
}
