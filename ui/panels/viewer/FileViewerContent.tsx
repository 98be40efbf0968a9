// A file as its renderer shows it, or the reason why that isn't possible.
import { FileX } from 'lucide-react';
import type { ReactElement } from 'react';
import type { RendererId } from '@/ui/components/workspace/fileKinds';
import type { FileReadState } from '@/ui/components/workspace/fileQueries';
import { loadable } from '@/ui/foundation/kit/loadable';
import { copyPreviewToChat } from '@/ui/foundation/panel/copyToChat';
import { PreviewUnavailableNotice, TruncatedFileNotice } from '@/ui/previews/notices';
import { CodeEditorErrorBoundary } from '../editor/CodeEditorErrorBoundary';
import { CodeViewer } from '../editor/CodeViewer';
import { CopyToChatArea } from './CopyToChatArea';
import { ImageFilePreview } from './ImageFilePreview';
import { useFileReveal } from './useFileReveal';

interface FileViewerContentProps {
  cwd: string | null;
  sessionId: string;
  filePath: string;
  inactive: boolean;
  renderer: RendererId;
  wrap: boolean;
  /** The file as text, which not every renderer needs. */
  file: FileReadState;
  /** Whether the text is up to date, as far as the page knows. */
  isCurrent: boolean;
  onOpenExternal: () => void;
}

// Each preview is loaded with its libraries when its first file is shown.
const DocumentFilePreview = loadable(
  async () => (await import('@/ui/previews/documents/DocumentFilePreview')).DocumentFilePreview,
);
const PdfFilePreview = loadable(async () => (await import('@/ui/previews/pdf/PdfFilePreview')).PdfFilePreview);
const SlidesFilePreview = loadable(
  async () => (await import('@/ui/previews/slides/SlidesFilePreview')).SlidesFilePreview,
);
const TableFilePreview = loadable(async () => (await import('@/ui/previews/tables/TableFilePreview')).TableFilePreview);
const MarkdownFilePreview = loadable(
  async () => (await import('@/ui/previews/markdown/MarkdownFilePreview')).MarkdownFilePreview,
);

export const FileViewerContent = (props: FileViewerContentProps) => (
  <CodeEditorErrorBoundary
    message="The preview failed to load."
    resetKey={`${props.renderer} ${props.filePath}`}
    fallback={
      <PreviewUnavailableNotice
        icon={<FileX />}
        message="This file can't be previewed here."
        onOpenExternal={props.onOpenExternal}
      />
    }
  >
    <RenderedFile {...props} />
  </CodeEditorErrorBoundary>
);

function RenderedFile(props: FileViewerContentProps): ReactElement {
  const { renderer, file, filePath } = props;
  const previewed = { ...props, mimeType: file.mimeType };
  switch (renderer) {
    case 'document':
      return <DocumentFilePreview key={filePath} {...previewed} />;
    case 'pdf':
      return <PdfFilePreview key={filePath} {...previewed} />;
    case 'slides':
      return <SlidesFilePreview key={filePath} {...previewed} />;
    case 'table':
      return <TableFilePreview key={filePath} {...previewed} />;
    case 'image':
      return <ImageFilePreview key={filePath} {...props} />;
    case 'markdown':
    case 'code':
      return <TextFile {...props} />;
  }
}

/** Shows the text in `file`. The other previews read the file themselves, since most of their files aren't text. */
function TextFile(props: FileViewerContentProps) {
  const { renderer, file, filePath, sessionId, cwd, inactive, wrap } = props;
  const { truncated, size, failed } = file;
  if (failed) return <TruncatedFileNotice />;
  if (truncated) return <TruncatedFileNotice size={size} missing={size === 0} />;
  if (renderer === 'markdown')
    return (
      <CopyToChatArea {...{ sessionId, filePath, cwd }}>
        <MarkdownFilePreview {...{ cwd, filePath, inactive, wrap }} content={file.content ?? ''} />
      </CopyToChatArea>
    );
  return <CodeFileView {...props} />;
}

function CodeFileView(props: FileViewerContentProps) {
  const { cwd, sessionId, filePath, inactive, wrap, file, isCurrent } = props;
  // In outdated text, the lines may be somewhere else.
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
