// The code editor of `CodeViewer`. It lasts as long as the viewer, and has a document for the current file.
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { boundedLruInsert } from './boundedLru';
import { detectLanguage } from './languages';
import { lineRangeFromSelection } from './lineRange';
import { editor } from './monaco';
import { EDITOR_OPTIONS } from './options';
import { followFile } from './replaceText';
import { reportCodeEditorTeardownError } from './teardown';
import { defineCodeEditorThemes, getCodeEditorTheme, useCodeEditorTheme } from './themes';
import type { CodeViewerProps } from './viewerProps';
import { colourVisibleLines } from './visibleColours';

interface Surface {
  editor: editor.IStandaloneCodeEditor;
  /** The session and the file whose document is shown. */
  documentKey?: string;
  highlight?: editor.IEditorDecorationsCollection;
}

/** The last scroll position and selection in each file, by `documentKey`, kept while something else is shown. */
const viewStates = new Map<string, editor.ICodeEditorViewState>();
const MAX_VIEW_STATES = 200;

function saveViewState({ editor: viewer, documentKey }: Surface): void {
  const place = viewer.saveViewState();
  if (place && documentKey) boundedLruInsert(viewStates, documentKey, place, MAX_VIEW_STATES);
}

export function CodeViewerEditor({
  value,
  filePath,
  sessionId,
  language = detectLanguage(filePath),
  wordWrap = false,
  revealRange,
  revealNonce,
  onRevealHandled,
  onCopyToChat,
}: CodeViewerProps) {
  const container = useRef<HTMLDivElement>(null);
  const surface = useRef<Surface>(null);
  const documentKey = `${sessionId}:${filePath}`;
  const hasReveal = revealRange !== undefined;
  const canCopyToChat = onCopyToChat !== undefined;
  useCodeEditorTheme();

  const create = useEffectEvent((element: HTMLElement) => {
    defineCodeEditorThemes();
    return editor.create(element, {
      ...EDITOR_OPTIONS,
      model: null,
      theme: getCodeEditorTheme(),
      padding: { top: 8, bottom: 8 },
      lineNumbers: 'on',
      renderWhitespace: 'none',
      wordWrap: wordWrap ? 'on' : 'off',
    });
  });

  useLayoutEffect(() => {
    const created = create(container.current!);
    colourVisibleLines(created);
    const shown: Surface = { editor: created };
    surface.current = shown;
    return () => {
      surface.current = null;
      try {
        saveViewState(shown);
        created.getModel()?.dispose();
        created.dispose();
      } catch (error) {
        reportCodeEditorTeardownError(error, 'CodeViewer');
      }
    };
  }, []);

  useEffect(() => surface.current?.editor.updateOptions({ wordWrap: wordWrap ? 'on' : 'off' }), [wordWrap]);

  // While there is no text yet, the same file keeps the previous text and its scroll position.
  useLayoutEffect(() => {
    const shown = surface.current;
    if (!shown) return;
    const last = shown.editor.getModel();
    if (last && shown.documentKey === documentKey) {
      if (value !== null) followFile(shown.editor, last, value);
      editor.setModelLanguage(last, language);
      return;
    }
    saveViewState(shown);
    shown.documentKey = documentKey;
    shown.editor.setModel(value === null ? null : editor.createModel(value, language));
    if (value !== null) shown.editor.restoreViewState(viewStates.get(documentKey) ?? null);
    last?.dispose();
  }, [value, documentKey, language]);

  const reveal = useEffectEvent(() => {
    const shown = surface.current;
    const model = shown?.editor.getModel();
    if (!shown || !model || !revealRange || value === null || revealRange.start > model.getLineCount()) return;
    const { start, end = start } = revealRange;
    const last = Math.min(end, model.getLineCount());
    const range = { startLineNumber: start, startColumn: 1, endLineNumber: last, endColumn: 1 };
    shown.highlight?.clear();
    shown.highlight = shown.editor.createDecorationsCollection([
      {
        range,
        options: {
          isWholeLine: true,
          className: 'file-reveal-line-highlight',
          linesDecorationsClassName: 'file-reveal-line-highlight-gutter',
        },
      },
    ]);
    shown.editor.revealRangeInCenter(range);
    shown.editor.setSelection(range);
    onRevealHandled?.();
  });
  useEffect(() => reveal(), [value, documentKey, hasReveal, revealNonce]);

  const copyToChat = useEffectEvent((from: editor.ICodeEditor) => {
    onCopyToChat?.(lineRangeFromSelection(from.getSelection()));
  });
  useEffect(() => {
    if (!canCopyToChat) return;
    const action = surface.current?.editor.addAction({
      id: 'vexel.copyToChat',
      label: 'Copy to chat',
      contextMenuGroupId: '9_cutcopypaste',
      contextMenuOrder: 3,
      run: (from) => copyToChat(from),
    });
    return () => action?.dispose();
  }, [canCopyToChat]);

  return <div ref={container} className="h-full w-full" />;
}
