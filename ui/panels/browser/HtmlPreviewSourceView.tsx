// The source of a previewed HTML file.
import { useReadFile } from '@/ui/components/workspace/fileQueries';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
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
  if (loading) return <PaneNotice isDelayed>Loading…</PaneNotice>;
  if (!content) return <PaneNotice>This file has no readable text source.</PaneNotice>;
  return <CodeViewer value={content} filePath={sourcePath} sessionId={sessionId} wordWrap={wrap} />;
}
