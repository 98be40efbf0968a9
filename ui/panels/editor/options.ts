// What every code editor of the panels has in common: a text to read, in the application's font.
import type { editor } from 'monaco-editor/editor';

// A file's menu hangs outside its panel, which could cut it off. The class gives it the theme's colours. That of a diff
// hangs in the diff whatever is said here, so no box around one may have a transform, containment or layers of its own.
const menus = document.body.appendChild(document.createElement('div'));
menus.className = 'monaco-component';

export const EDITOR_OPTIONS = {
  readOnly: true,
  domReadOnly: true,
  automaticLayout: true,
  overflowWidgetsDomNode: menus,
  minimap: { enabled: false },
  scrollBeyondLastLine: false,
  renderLineHighlight: 'none',
  hideCursorInOverviewRuler: true,
  folding: false,
  glyphMargin: false,
  lineNumbersMinChars: 4,
  lineDecorationsWidth: 14,
  // Beyond its ends the wheel moves what is around it.
  scrollbar: { verticalScrollbarSize: 10, horizontalScrollbarSize: 10, alwaysConsumeMouseWheel: false },
  // These two hold for every text, and the second is taken in this form only.
  tabSize: 2,
  'bracketPairColorization.enabled': false,
  fontSize: 12,
  fontFamily: 'Geist Mono Variable, monospace',
} satisfies editor.IEditorOptions & editor.IGlobalEditorOptions & Record<string, unknown>;
