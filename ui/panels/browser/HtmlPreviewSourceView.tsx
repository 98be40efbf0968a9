// The text of a previewed HTML file.
import { useReadFile } from '@/ui/components/workspace/fileQueries';
import { CodeViewer } from '../editor/CodeViewer';
import { selectWrapForFile, useFilePreferencesStore } from '../viewer/filePreferences';

interface HtmlPreviewSourceViewProps {
  cwd: string | null;
  sourcePath: string;
  sessionId: string;
}

export function HtmlPreviewSourceView({ cwd, sourcePath, sessionId }: HtmlPreviewSourceViewProps) {
  const { content, loading } = useReadFile(cwd, sourcePath);
  const wrap = useFilePreferencesStore(({ wrapPreferences }) =>
    selectWrapForFile(wrapPreferences, sessionId, sourcePath, false),
  );
  if (loading || !content) {
    return (
      <p className="grid h-full place-items-center px-6 text-center text-muted-foreground">
        {loading ? 'Loading…' : 'This file has no readable text source.'}
      </p>
    );
  }
  return <CodeViewer value={content} filePath={sourcePath} sessionId={sessionId} wordWrap={wrap} />;
}
