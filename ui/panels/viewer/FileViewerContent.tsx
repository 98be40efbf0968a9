// A file as its renderer shows it, or why that is not possible.
import { FileText, Presentation, Sheet } from 'lucide-react';
import type { ReactElement } from 'react';
import type { RendererId } from '@/ui/components/workspace/fileKinds';
import type { FileReadState } from '@/ui/components/workspace/fileQueries';
import { copyPreviewToChat } from '@/ui/foundation/panel/copyToChat';
import { CodeViewer } from '../editor/CodeViewer';
import { DocumentUnavailableNotice, PreviewUnavailableNotice, TruncatedFileNotice } from '../widgets/notices';
import { ImageFilePreview } from './ImageFilePreview';
import { useFileReveal } from './useFileReveal';

interface FileViewerContentProps {
  cwd: string | null;
  sessionId: string;
  filePath: string;
  inactive: boolean;
  renderer: RendererId;
  wrap: boolean;
  /** The file read as a text, which not every renderer needs. */
  file: FileReadState;
  /** The file has not changed since, as far as is known. */
  isCurrent: boolean;
  onOpenExternal: () => void;
}

/** What stands in for the previews that are still to come. */
const UNAVAILABLE: Partial<Record<RendererId, { icon: ReactElement; message: string }>> = {
  pdf: { icon: <FileText />, message: "This PDF can't be previewed here." },
  slides: { icon: <Presentation />, message: "This slide deck can't be previewed here." },
  table: { icon: <Sheet />, message: "This spreadsheet can't be previewed here." },
};

export function FileViewerContent(props: FileViewerContentProps) {
  const { renderer, file, filePath, onOpenExternal } = props;
  const { truncated, size, failed } = file;
  // First those that read the file themselves: as a text, theirs are always cut.
  if (renderer === 'document') return <DocumentUnavailableNotice onOpenExternal={onOpenExternal} />;
  if (renderer === 'image') return <ImageFilePreview key={filePath} {...props} />;
  const unavailable = UNAVAILABLE[renderer];
  if (unavailable) return <PreviewUnavailableNotice {...unavailable} onOpenExternal={onOpenExternal} />;
  if (failed) return <TruncatedFileNotice />;
  if (truncated) return <TruncatedFileNotice size={size} missing={size === 0} />;
  return <CodeFileView {...props} />;
}

function CodeFileView(props: FileViewerContentProps) {
  const { cwd, sessionId, filePath, inactive, wrap, file, isCurrent } = props;
  // In an older text the lines may stand elsewhere.
  const { revealRange, revealNonce, consumeReveal } = useFileReveal(sessionId, filePath, !inactive && isCurrent);
  return (
    <CodeViewer
      value={file.content}
      filePath={filePath}
      sessionId={sessionId}
      wordWrap={wrap}
      revealRange={revealRange}
      revealNonce={revealNonce}
      onRevealHandled={consumeReveal}
      onCopyToChat={cwd ? (range) => void copyPreviewToChat({ sessionId, filePath, cwd }, { range }) : undefined}
    />
  );
}
