// What every code editor of the panels has in common: a text to read, in the application's font.
import type { editor } from 'monaco-editor/editor';

export const EDITOR_OPTIONS = {
  readOnly: true,
  domReadOnly: true,
  automaticLayout: true,
  // Menus hang where the layout says, outside the panel, which could cut them off.
  fixedOverflowWidgets: true,
  minimap: { enabled: false },
  scrollBeyondLastLine: false,
  renderLineHighlight: 'none',
  hideCursorInOverviewRuler: true,
  folding: false,
  glyphMargin: false,
  lineNumbersMinChars: 4,
  // The number of an empty last line would be too pale to read.
  renderFinalNewline: 'on',
  lineDecorationsWidth: 16,
  // Beyond its ends the wheel moves what is around it.
  scrollbar: { verticalScrollbarSize: 10, horizontalScrollbarSize: 10, alwaysConsumeMouseWheel: false },
  // These two hold for every text, and the second is taken in this form only.
  tabSize: 2,
  'bracketPairColorization.enabled': false,
  fontSize: 12,
  fontFamily: 'Geist Mono Variable, monospace',
} satisfies editor.IEditorOptions & editor.IGlobalEditorOptions & Record<string, unknown>;
