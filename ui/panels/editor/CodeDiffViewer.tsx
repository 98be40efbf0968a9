// Compares two versions of a text file in the code editor. The editor is loaded on first use.
import { cn } from '@/ui/foundation/kit/cn';
import { loadable } from '@/ui/foundation/kit/loadable';
import { CodeEditorErrorBoundary } from './CodeEditorErrorBoundary';
import type { CodeDiffViewerProps } from './viewerProps';

export { FOLDED_LINE_HEIGHT, type DiffViewerHandle } from './viewerProps';

const CodeDiffViewerEditor = loadable(async () => (await import('./CodeDiffViewerEditor')).CodeDiffViewerEditor);

export const CodeDiffViewer = (props: CodeDiffViewerProps) => (
  <CodeEditorErrorBoundary resetKey={props.filePath} fallback={<PlainTexts {...props} />}>
    <CodeDiffViewerEditor {...props} />
  </CodeEditorErrorBoundary>
);

const PlainTexts = ({ originalContent, modifiedContent, renderSideBySide = true }: CodeDiffViewerProps) => (
  <div className={cn('grid h-full', renderSideBySide ? 'grid-cols-2 divide-x' : 'grid-rows-2 divide-y')}>
    {[originalContent, modifiedContent].map((text, index) => (
      <pre
        key={index}
        className="min-h-0 min-w-0 overflow-auto p-3 font-mono text-xs whitespace-pre-wrap wrap-anywhere"
      >
        {text}
      </pre>
    ))}
  </div>
);
