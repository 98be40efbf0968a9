// The text field of every composer. Its host uses it like a controlled plain text field.
import {
  createLexicalComposerContext,
  LexicalComposerContext,
  type LexicalComposerContextWithEditor,
} from '@lexical/react/LexicalComposerContext';
import { ContentEditable } from '@lexical/react/LexicalContentEditable';
import { HistoryPlugin } from '@lexical/react/LexicalHistoryPlugin';
import { RichTextPlugin } from '@lexical/react/LexicalRichTextPlugin';
import { $getRoot, $getSelection, $setSelection, createEditor, HISTORY_MERGE_TAG, type LexicalEditor } from 'lexical';
import { useEffect, useImperativeHandle, useLayoutEffect, useRef, useState, type ReactNode, type Ref } from 'react';
import type { AvailableCommand } from '@/shared/types/capabilities';
import { cn } from '@/ui/foundation/kit/cn';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { registerChipKeys } from './chips/chipKeys';
import { InlineObjectNode } from './chips/InlineObjectNode';
import { LINE_START_DOM } from './chips/lineStart';
import { CommandChipPlugin, CommandTriggerPlugin } from './commands/commandPlugins';
import { FileChipPlugin, FileMentionPlugin } from './fileMentions';
import { HostText, updateWithoutUndoStep } from './hostText';
import { registerPlainText, type PlainTextHost } from './plainText';
import {
  $selectOffset,
  $setRootText,
  createRangeSelectionAtOffsets,
  focusEditor,
  getRootTextContent,
  getSelectionAnchorOffsetInRoot,
  isEditorFocused,
  resolvePointAtOffset,
} from './promptText';

export interface RichEditorHandle {
  focus(): void;
  /** `start` is a position in the text. */
  setSelectionRange(start: number): void;
  getText(): string;
  /** Works as if the user had typed the text, so the host is notified. */
  setText(text: string): void;
  getEditorElement(): HTMLElement | null;
  getEditor(): LexicalEditor;
  getCaretCoordinates(): { left: number; top: number; height: number };
  readonly selectionStart: number;
}

/** What "/" and "@" suggest, and callbacks for what the user does with it. */
export interface SuggestionOptions {
  /** Undefined while they are loading. */
  availableCommands?: readonly AvailableCommand[];
  isLoadingCommands?: boolean;
  /** The folder whose files can be mentioned. Defaults to the user's home. */
  fileSearchCwd?: string;
  /** The path of that folder within the agent's folder, such as "packages/app/". */
  filePrefix?: string;
  /** The commit with which the agent's folder will begin. Files that it lacks are mentioned by their absolute paths. */
  baseRef?: string;
  /** Called with the text after a file has been mentioned. */
  onFileSearchChange?(text: string): void;
  onFileChipClick?(path: string): void;
}

export interface RichEditorProps extends PlainTextHost, SuggestionOptions {
  ref?: Ref<RichEditorHandle>;
  value?: string;
  /** Called with the new text after each edit by the user. */
  onChange?(text: string): void;
  onPaste?(event: React.ClipboardEvent): void;
  /** The accessible name, which is also the default placeholder. */
  title: string;
  placeholder?: string;
  autoFocus?: boolean;
  disabled?: boolean;
  /** One line high until there is more to show. */
  compact?: boolean;
  /** Additional plugins, mounted inside the editor. */
  plugins?: ReactNode;
}

function createPromptEditor(value: string): LexicalEditor {
  const editor = createEditor({
    namespace: 'ComposerEditor',
    nodes: [InlineObjectNode],
    dom: LINE_START_DOM,
    onError: (error) => console.error('[composer-editor]', error),
  });
  editor.update(() => $setRootText(value, false), { tag: HISTORY_MERGE_TAG, discrete: true });
  return editor;
}

/** The content of the text field that disappeared last, if it had the focus. */
let lastFocused: { text: string; caret: number } | undefined;

/** Passes errors on to the error boundary of the surrounding screen. */
const EditorErrorBoundary = ({ children }: { children: ReactNode }) => children;

export function RichEditor(props: RichEditorProps) {
  const { ref, value = '', onPaste, title, placeholder = title, autoFocus, disabled = false, compact, plugins } = props;
  const latest = useRef(props);
  const [editor] = useState(() => createPromptEditor(value));
  const [context] = useState((): LexicalComposerContextWithEditor => [
    editor,
    createLexicalComposerContext(null, null),
  ]);
  const [hostText] = useState(() => new HostText(editor, value));

  useLayoutEffect(() => {
    latest.current = props;
  });
  useLayoutEffect(() => registerPlainText(editor, () => latest.current), [editor]);
  useLayoutEffect(() => registerChipKeys(editor), [editor]);
  useLayoutEffect(() => hostText.listen((text) => latest.current.onChange?.(text)), [hostText]);
  useLayoutEffect(() => hostText.accept(value), [hostText, value]);
  useLayoutEffect(() => editor.setEditable(!disabled), [editor, disabled]);
  useLayoutEffect(() => {
    // When a new session is ready, its composer takes over the text, and the user may be correcting the middle of it.
    const previous = lastFocused;
    if (previous?.text && previous.text === editor.read(getRootTextContent))
      updateWithoutUndoStep(editor, () => $selectOffset(previous.caret));
    return () => {
      const read = () => ({ text: getRootTextContent(), caret: getSelectionAnchorOffsetInRoot($getSelection()) });
      lastFocused = isEditorFocused(editor) ? editor.read(read) : undefined;
    };
  }, [editor]);
  useEffect(() => {
    // Don't take the focus from an open dialog: when it takes the focus back, it selects the text in its field, and the
    // user's next keystroke would replace that.
    if (autoFocus && !document.querySelector('[role="dialog"][data-state="open"]')) focusEditor(editor);
  }, [editor, autoFocus]);
  useImperativeHandle(ref, () => editorHandle(editor), [editor]);

  return (
    <LexicalComposerContext value={context}>
      <div className="relative flex min-h-0 flex-col">
        <RichTextPlugin
          contentEditable={
            <ContentEditable
              aria-label={title}
              aria-multiline
              aria-disabled={disabled}
              aria-placeholder={placeholder}
              placeholder={
                <div
                  {...USER_CONTENT}
                  className={cn(
                    'pointer-events-none absolute inset-x-0 top-0 text-base text-muted-foreground',
                    compact ? 'truncate' : 'line-clamp-5 wrap-anywhere whitespace-pre-wrap',
                  )}
                >
                  {placeholder}
                </div>
              }
              onPaste={onPaste}
              className={cn(
                'max-h-60 overflow-y-auto text-base wrap-anywhere whitespace-pre-wrap outline-none',
                compact ? 'min-h-5.5 low:max-h-22' : 'min-h-30',
                disabled && 'pointer-events-none opacity-50',
              )}
            />
          }
          ErrorBoundary={EditorErrorBoundary}
        />
        <HistoryPlugin />
        <CommandTriggerPlugin commands={props.availableCommands} isLoading={props.isLoadingCommands} />
        <CommandChipPlugin commands={props.availableCommands} />
        <FileMentionPlugin
          cwd={props.fileSearchCwd}
          prefix={props.filePrefix}
          baseRef={props.baseRef}
          onChange={props.onFileSearchChange}
        />
        <FileChipPlugin onClick={props.onFileChipClick} />
        {plugins}
      </div>
    </LexicalComposerContext>
  );
}

function editorHandle(editor: LexicalEditor): RichEditorHandle {
  return {
    focus: () => focusEditor(editor),
    setSelectionRange: (start) =>
      editor.update(() => {
        const root = $getRoot();
        if (resolvePointAtOffset(root, start)) $setSelection(createRangeSelectionAtOffsets(root, start, start));
      }),
    getText: () => editor.getEditorState().read(getRootTextContent),
    setText: (text) => editor.update(() => $setRootText(text)),
    getEditorElement: () => editor.getRootElement(),
    getEditor: () => editor,
    getCaretCoordinates() {
      const selection = window.getSelection();
      const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : undefined;
      const { left, top, height } = (range ?? editor.getRootElement())?.getBoundingClientRect() ?? {
        left: 0,
        top: 0,
        height: 20,
      };
      return { left, top, height };
    },
    get selectionStart() {
      return editor.getEditorState().read(() => getSelectionAnchorOffsetInRoot($getSelection()));
    },
  };
}
