// The options that all code editors in the panels share: the text is read-only and in the application's font.
import type { editor } from 'monaco-editor/editor';

export const EDITOR_OPTIONS = {
  readOnly: true,
  domReadOnly: true,
  automaticLayout: true,
  // Puts menus into the container from `monaco.ts`, because the panel could clip them.
  fixedOverflowWidgets: true,
  minimap: { enabled: false },
  scrollBeyondLastLine: false,
  renderLineHighlight: 'none',
  hideCursorInOverviewRuler: true,
  // Otherwise, text that is pasted into an e-mail keeps the theme's colours, and may stand on a black background.
  copyWithSyntaxHighlighting: false,
  folding: false,
  glyphMargin: false,
  lineNumbersMinChars: 4,
  // Otherwise the number of an empty last line is too pale to read.
  renderFinalNewline: 'on',
  lineDecorationsWidth: 16,
  // When the text can't scroll any further, the wheel scrolls the element around the editor.
  scrollbar: { verticalScrollbarSize: 10, horizontalScrollbarSize: 10, alwaysConsumeMouseWheel: false },
  // These two apply to all documents. The second one has to be a single key with a dot, not a nested object.
  tabSize: 2,
  'bracketPairColorization.enabled': false,
  fontSize: 12,
  fontFamily: 'Geist Mono Variable, monospace',
} satisfies editor.IEditorOptions & editor.IGlobalEditorOptions & Record<string, unknown>;
