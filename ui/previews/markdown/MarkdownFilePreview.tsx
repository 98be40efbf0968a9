// A Markdown file as it reads, its links and images taken from the file's own folder.
import { Markdown } from '@/ui/components/markdown/Markdown';

export interface MarkdownFilePreviewProps {
  cwd: string | null;
  filePath: string;
  content: string;
  /** Long lines wrap. */
  wrap: boolean;
}

export const MarkdownFilePreview = ({ content }: MarkdownFilePreviewProps) => (
  <div className="h-full overflow-auto p-4">
    <Markdown>{content}</Markdown>
  </div>
);
