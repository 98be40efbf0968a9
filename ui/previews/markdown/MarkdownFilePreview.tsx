// Renders a Markdown file. Its links and images are relative to the file's own folder.
import { useMemo } from 'react';
import { Markdown } from '@/ui/components/markdown/Markdown';
import { filterUrl } from '@/ui/components/markdown/urlFilter';
import { copySelection } from '@/ui/foundation/copySelection';
import { PreviewedFileContext, type PreviewedFile } from './previewedFile';
import { MarkdownImage } from './MarkdownImage';
import { PreviewLink } from './PreviewLink';
import { PreviewListItem } from './PreviewListItem';
import { MarkdownTableOverride } from './MarkdownTableOverride';

export interface MarkdownFilePreviewProps extends PreviewedFile {
  content: string;
  /** Whether long lines wrap. */
  wrap: boolean;
}

const MAX_CHARS = 1024 * 1024;

const COMPONENTS = { a: PreviewLink, img: MarkdownImage, li: PreviewListItem, table: MarkdownTableOverride };

const filePreviewUrlTransform = (url: string, key: string): string =>
  key === 'src' && url.startsWith('data:image/') ? url : filterUrl(url);

export function MarkdownFilePreview({ content, wrap, cwd, filePath, inactive, pictures }: MarkdownFilePreviewProps) {
  const file = useMemo(() => ({ cwd, filePath, inactive, pictures }), [cwd, filePath, inactive, pictures]);
  return (
    <PreviewedFileContext value={file}>
      {/* The key makes another file start at its top. */}
      <div
        key={filePath}
        data-file-scroll=""
        onCopy={copySelection}
        className="@container h-full scroll-pt-2 overflow-auto px-3 py-4"
      >
        <Markdown
          inSteps
          maxChars={MAX_CHARS}
          truncatedSubject="file"
          urlTransform={filePreviewUrlTransform}
          components={COMPONENTS}
          className={wrap ? 'markdown-file mx-auto max-w-3xl' : 'markdown-unwrapped'}
        >
          {content}
        </Markdown>
      </div>
    </PreviewedFileContext>
  );
}
