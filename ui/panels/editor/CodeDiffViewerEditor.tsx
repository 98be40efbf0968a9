// The diff editor of `CodeDiffViewer`. It is kept for as long as the viewer is mounted, and has a document for each of
// the two versions.
import { useEffectEvent, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { type FoldSettle, setupFoldSettle } from './foldSettle';
import { buildInTurn } from './frameQueue';
import { detectLanguage } from './languages';
import { withoutLastBreak } from './lastBreak';
import { editor } from './monaco';
import { EDITOR_OPTIONS } from './options';
import { followFile, replaceText } from './replaceText';
import { reportCodeEditorTeardownError } from './teardown';
import { defineCodeEditorThemes, getCodeEditorTheme, useCodeEditorTheme } from './themes';
import { type CodeDiffViewerProps, FOLDED_LINE_HEIGHT } from './viewerProps';
import { preservedViewStates, savePreservedViewState } from './viewStates';
import { colourVisibleLines } from './visibleColours';

const FOLDED_CONTEXT_LINES = 3;
const FOLDED_MIN_RUN_LINES = 4;
const REVEAL_STEP_LINES = 20;

/** Restore the scroll position up to 3 times: the first diffs still collapse unchanged regions and shift the text. */
const RESTORE_BUDGET = 3;

const FOLDED_OPTIONS = {
  lineHeight: FOLDED_LINE_HEIGHT,
  renderOverviewRuler: false,
  hideUnchangedRegions: {
    enabled: true,
    contextLineCount: FOLDED_CONTEXT_LINES,
    minimumLineCount: FOLDED_MIN_RUN_LINES,
    revealLineCount: REVEAL_STEP_LINES,
  },
} satisfies editor.IDiffEditorOptions;

/** The editor doesn't draw more of a line than this. */
const LONG_LINE = 10_000;

/**
 * All diffs are calculated one after another, so none may take long. For a changed line of 300 KB, the editor's better
 * algorithm needs two minutes, whatever its time limit is. The simpler one needs less than a second.
 */
function comparisonOf(original: string, modified: string) {
  const texts = [original.split('\n'), modified.split('\n')];
  const digits = String(Math.max(...texts.map((lines) => lines.length))).length;
  return {
    maxComputationTime: 1000,
    diffAlgorithm: texts.some((lines) => lines.some(({ length }) => length > LONG_LINE)) ? 'legacy' : 'advanced',
    // In the inline view, a line's old and new numbers are next to each other. The additional character separates them.
    lineNumbersMinChars: Math.max(EDITOR_OPTIONS.lineNumbersMinChars, digits + 1),
    // Otherwise, the inline view of a new file would begin with an empty line, as if that had been deleted.
    experimental: { useTrueInlineView: original === '' },
  } satisfies editor.IDiffEditorOptions;
}

/** Names for screen readers. Every change of the options has to repeat them, because it would remove them otherwise. */
const SIDE_NAMES = {
  originalAriaLabel: 'Old text, press F7 to list the changes',
  modifiedAriaLabel: 'New text, press F7 to list the changes',
};

interface Surface {
  editor: editor.IStandaloneDiffEditor;
  /** The file that is shown, and its two versions with their comparison. */
  filePath?: string;
  texts?: editor.IDiffEditorViewModel;
  settle?: FoldSettle;
  /** Whether the current versions have been compared. */
  hasSettled: boolean;
  restoresLeft: number;
}

/** Ends the comparison first, because it throws if its documents are gone. */
function disposeTexts(texts: editor.IDiffEditorViewModel): void {
  texts.dispose();
  texts.model.original.dispose();
  texts.model.modified.dispose();
}

let isRenewalDue = false;

/**
 * The context menus of all editors use services of the editor that was created last. If that was a diff editor, they
 * stop working when it is removed. The services of a plain editor remain, so this creates one.
 */
function renewMenuServices(): void {
  if (isRenewalDue) return;
  isRenewalDue = true;
  queueMicrotask(() => {
    isRenewalDue = false;
    editor.create(document.createElement('div'), { model: null }).dispose();
  });
}

/**
 * A press of the mouse focuses the editor's input element before it moves the cursor. If the cursor is out of view, the
 * browser would scroll to it, and the user would select something else.
 */
function focusInPlace(side: editor.ICodeEditor): void {
  // The editor creates a new input element for each document.
  side.onDidChangeModel(() => {
    const input = side.getDomNode()?.querySelector<HTMLElement>('.native-edit-context');
    if (!input) return;
    const focus = input.focus.bind(input);
    input.focus = () => focus({ preventScroll: input.matches('.monaco-editor:active *') });
  });
}

/**
 * Keeps the visible lines in place when a new comparison collapses or expands others. The library does so for each of
 * the two texts, and then aligns them. But next to many added lines, the old text has no line to keep, so both jump.
 */
function keepPlace(diffEditor: editor.IStandaloneDiffEditor): void {
  const side = diffEditor.getModifiedEditor();
  let place: { line: number; offset: number } | undefined;
  function remember(): void {
    const line = side.getScrollTop() > 0 ? side.getVisibleRanges()[0]?.startLineNumber : undefined;
    place = line === undefined ? undefined : { line, offset: side.getScrollTop() - side.getTopForLineNumber(line) };
  }
  // The jump comes just before the comparison is reported. Waiting until then keeps the place from before the jump.
  side.onDidScrollChange(() => queueMicrotask(remember));
  side.onDidChangeModelContent(() => queueMicrotask(remember));
  diffEditor.onDidUpdateDiff(() => {
    if (place) side.setScrollTop(side.getTopForLineNumber(place.line) + place.offset);
  });
}

/** Creates the editor when it is its turn: see `frameQueue.ts`. */
export function CodeDiffViewerEditor(props: CodeDiffViewerProps) {
  const place = useRef<HTMLDivElement>(null);
  const [isItsTurn, setIsItsTurn] = useState(false);
  useLayoutEffect(() => buildInTurn(place.current!, () => setIsItsTurn(true)), []);
  return (
    <div ref={place} className="h-full w-full">
      {isItsTurn && <DiffEditor {...props} />}
    </div>
  );
}

/**
 * A triple click on a deleted line selects until the beginning of what follows it. The editor would then copy nothing, or
 * the next line too.
 */
function endInSelectedText() {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  const lines = range?.startContainer.parentElement?.closest('.line-delete');
  if (!range || !lines) return;
  const texts = document.createTreeWalker(lines, NodeFilter.SHOW_TEXT);
  let last: Node | undefined;
  while (texts.nextNode()) if (range.intersectsNode(texts.currentNode)) last = texts.currentNode;
  if (last && last !== range.endContainer) range.setEnd(last, last.textContent?.length ?? 0);
}

function DiffEditor({
  ref,
  originalContent,
  modifiedContent,
  filePath,
  renderSideBySide = true,
  wordWrap = false,
  foldUnchanged = false,
  onContentHeight,
  viewStateKey,
}: CodeDiffViewerProps) {
  const container = useRef<HTMLDivElement>(null);
  const surface = useRef<Surface>(null);
  useCodeEditorTheme();

  useImperativeHandle(
    ref,
    () => ({
      goToNextDiff: () => surface.current?.editor.goToDiff('next'),
      goToPrevDiff: () => surface.current?.editor.goToDiff('previous'),
    }),
    [],
  );

  const reportHeight = useEffectEvent((height: number) => onContentHeight?.(height));

  const create = useEffectEvent((element: HTMLElement): Surface => {
    defineCodeEditorThemes();
    const diffEditor = editor.createDiffEditor(element, {
      ...EDITOR_OPTIONS,
      ...(foldUnchanged && FOLDED_OPTIONS),
      ...SIDE_NAMES,
      ...comparisonOf(originalContent, modifiedContent),
      theme: getCodeEditorTheme(),
      renderSideBySide,
      // The two columns stay, however narrow the panel is.
      useInlineViewWhenSpaceIsLimited: false,
      renderSideBySideInlineBreakpoint: 0,
      // Show changes of the indentation too, because it has a meaning in some languages.
      ignoreTrimWhitespace: false,
      // Nothing can be reverted here, and both options cause additional layouts.
      renderGutterMenu: false,
      renderMarginRevertIcon: false,
    });
    // The inline view draws deleted lines once, with the colours that they have at that moment.
    colourVisibleLines(diffEditor.getOriginalEditor(), { isAheadOfView: !renderSideBySide });
    colourVisibleLines(diffEditor.getModifiedEditor());
    focusInPlace(diffEditor.getOriginalEditor());
    focusInPlace(diffEditor.getModifiedEditor());
    keepPlace(diffEditor);
    const created: Surface = { editor: diffEditor, hasSettled: false, restoresLeft: RESTORE_BUDGET };
    if (foldUnchanged) created.settle = setupFoldSettle(diffEditor, element, (height) => reportHeight(height));
    const restored = viewStateKey === undefined ? undefined : preservedViewStates.get(viewStateKey);
    diffEditor.onDidUpdateDiff(() => {
      created.hasSettled = true;
      if (restored && created.restoresLeft-- > 0) diffEditor.restoreViewState(restored);
    });
    return created;
  });

  const tearDown = useEffectEvent(({ editor: diffEditor, texts, settle, hasSettled }: Surface) => {
    try {
      settle?.dispose();
      if (hasSettled) savePreservedViewState(viewStateKey, diffEditor.saveViewState());
      diffEditor.dispose();
      if (texts) disposeTexts(texts);
      renewMenuServices();
    } catch (error) {
      reportCodeEditorTeardownError(error, 'CodeDiffViewer');
    }
  });

  useLayoutEffect(() => {
    const created = create(container.current!);
    surface.current = created;
    return () => {
      surface.current = null;
      tearDown(created);
    };
  }, []);

  useLayoutEffect(() => surface.current?.editor.updateOptions({ ...SIDE_NAMES, renderSideBySide }), [renderSideBySide]);
  useLayoutEffect(() => {
    const diffEditor = surface.current?.editor;
    diffEditor?.updateOptions({ ...SIDE_NAMES, diffWordWrap: wordWrap ? 'on' : 'off' });
    // The inline view turns this off for the old text, and the editor doesn't turn it on again.
    if (renderSideBySide) diffEditor?.getOriginalEditor().updateOptions({ wordWrapOverride2: 'inherit' });
  }, [wordWrap, renderSideBySide]);

  useLayoutEffect(() => {
    const shown = surface.current;
    if (!shown) return;
    const [original, modified] = withoutLastBreak(originalContent, modifiedContent);
    const last = shown.texts;
    // A saved scroll position only fits the first comparison.
    if (last) {
      shown.restoresLeft = 0;
      shown.editor.updateOptions({ ...SIDE_NAMES, ...comparisonOf(originalContent, modifiedContent) });
    }
    if (last && shown.filePath === filePath) {
      // The same file has changed, so keep the scroll position and the regions that the user has expanded.
      const side = shown.editor.getModifiedEditor();
      const changes = [replaceText(last.model.original, original), followFile(side, last.model.modified, modified)];
      if (Math.min(...changes) < Infinity) shown.settle?.update();
      return;
    }
    const language = detectLanguage(filePath);
    shown.filePath = filePath;
    shown.texts = shown.editor.createViewModel({
      original: editor.createModel(original, language),
      modified: editor.createModel(modified, language),
    });
    shown.editor.setModel(shown.texts);
    if (!last) return;
    disposeTexts(last);
    shown.settle?.reset();
    shown.hasSettled = false;
  }, [originalContent, modifiedContent, filePath]);

  const empty = originalContent === '' ? 'original' : modifiedContent === '' ? 'modified' : undefined;
  return (
    <div className="relative h-full w-full">
      <div ref={container} data-empty-side={empty} className="peer h-full w-full" onCopyCapture={endInSelectedText} />
      <PaneNotice isDelayed className="absolute inset-0 hidden peer-data-comparing:flex">
        Loading diff…
      </PaneNotice>
    </div>
  );
}
