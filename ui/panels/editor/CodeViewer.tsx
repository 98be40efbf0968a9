// Shows a file's text in the code editor. The editor is loaded on first use.
import { loadable } from '@/ui/foundation/kit/loadable';
import { CodeEditorErrorBoundary } from './CodeEditorErrorBoundary';
import type { CodeViewerProps } from './viewerProps';

const CodeViewerEditor = loadable(async () => (await import('./CodeViewerEditor')).CodeViewerEditor);

export const CodeViewer = (props: CodeViewerProps) => (
  <CodeEditorErrorBoundary
    resetKey={props.filePath}
    fallback={<pre className="p-3 font-mono text-xs whitespace-pre-wrap wrap-anywhere">{props.value}</pre>}
  >
    <CodeViewerEditor {...props} />
  </CodeEditorErrorBoundary>
);
