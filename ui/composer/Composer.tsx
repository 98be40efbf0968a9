// The prompt box of every session screen. Its host owns the draft and the attachments, and decides what happens to a
// prompt. The composer owns the text field, its keys and the ways to attach files.
import {
  memo,
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useMemo,
  useRef,
  type ReactNode,
  type Ref,
} from 'react';
import {
  COMPOSER_GESTURE_BINDINGS,
  type ComposerAction,
  type ComposerGestureBinding,
  DEFAULT_COMPOSER_GESTURE,
} from '@/shared/constants/preferences';
import type { FileAttachment } from '@/shared/types/attachment';
import {
  attachmentKey,
  isStored,
  isSupportedImagePath,
  partitionAttachments,
  WITHDRAWN,
} from '@/shared/utils/attachments';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { loggableError } from '@/ui/foundation/errorMessage';
import { cn } from '@/ui/foundation/kit/cn';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { showToast } from '@/ui/foundation/toast';
import { RemoteFileError } from './attachFiles';
import { AttachmentThumbs } from './attachments';
import { extractBugReportText, extractCompactInstructions } from './clientCommands';
import { ComposerKeyboardHint, ComposerSendButton, ComposerToolbar, type ToolbarOptions } from './controls';
import { ComposerAttachmentsContext } from './editor/chips/attachmentChips';
import { COMPOSING_KEYS } from './editor/chips/chipKeys';
import { ImageReferencePlugin } from './editor/chips/ImageReferencePlugin';
import { focusAtEnd } from './editor/promptText';
import { RichEditor, type RichEditorHandle, type SuggestionOptions } from './editor/RichEditor';

export interface ComposerProps extends ToolbarOptions, SuggestionOptions {
  className?: string;
  editorRef?: Ref<RichEditorHandle>;
  /** The accessible name of the text field. */
  title?: string;
  placeholder?: string;
  autoFocus?: boolean;
  /** One line high, as below a conversation. */
  compact?: boolean;

  /**
   * Identifies the draft. The same composer can show several drafts one after the other, and the same draft can move to
   * another composer.
   */
  draftKey?: string;
  value?: string;
  onChange?(text: string): void;
  /** Called by the send button and the "queue" key. */
  onSubmit?(): void;
  /** Called by the "steer" key. Without it, that key submits the prompt. */
  onSteer?(): void;
  onAbort?(): void;
  /** Handles a draft that begins with "/compact". Without it, such a draft is an ordinary prompt. */
  onCompactCommand?(instructions?: string): void;
  canSubmit?: boolean;
  /** A turn is running or being stopped. */
  isStreaming?: boolean;
  /** Prompts are queued although no turn is running. */
  queueing?: boolean;
  steeringSupported?: boolean;
  keyBinding?: ComposerGestureBinding;

  attachments?: readonly FileAttachment[];
  /**
   * Adds the files to the attachments immediately, and resolves when they are stored. If this rejects, the error's message
   * is shown to the user.
   */
  onAttachFiles?(files: readonly File[]): Promise<void>;
  /** The host mentions files on disk by their path, instead of attaching them. */
  mentionsFiles?: boolean;
  onRemoveAttachment?(key: string): void;

  /** Shown across the top of the composer. */
  header?: ReactNode;
}

const NO_ATTACHMENTS: readonly FileAttachment[] = [];

const PASTED_TEXT_FILE_NAME = 'pasted-text.txt';

const TYPING_KEYS = ['Enter', 'Backspace', 'Delete', ...COMPOSING_KEYS];

const isImageFile = ({ name, type }: File): boolean => isSupportedImagePath(name) || type.startsWith('image/');

const acceptFiles = (event: React.DragEvent) => {
  if (event.dataTransfer.types.includes('Files')) event.preventDefault();
};

export function Composer(props: ComposerProps) {
  const {
    className,
    editorRef,
    title = 'Prompt input',
    placeholder = 'Ask anything…',
    autoFocus,
    compact = false,
    draftKey,
    value = '',
    onChange,
    onSubmit,
    onSteer,
    onAbort,
    onCompactCommand,
    canSubmit = true,
    disabled = false,
    isStreaming = false,
    queueing = false,
    steeringSupported = false,
    keyBinding = COMPOSER_GESTURE_BINDINGS[DEFAULT_COMPOSER_GESTURE],
    attachments = NO_ATTACHMENTS,
    onAttachFiles,
    mentionsFiles = false,
    onRemoveAttachment,
    header,
    availableCommands,
    isLoadingCommands,
    fileSearchCwd,
    filePrefix,
    baseRef,
    onFileSearchChange,
    onFileChipClick,
    ...toolbar
  } = props;
  const editor = useRef<RichEditorHandle>(null);
  useImperativeHandle(editorRef, () => editor.current!);
  /**
   * The action of an Enter that was pressed while files were being stored. The prompt is sent once it is complete. If a
   * file can't be stored, the Enter is ignored.
   */
  const earlyEnter = useRef<ComposerAction>(undefined);
  const isComplete = attachments.every(isStored);
  const isBlocked = disabled || !canSubmit || !isComplete || value.trim() === '';
  const removeAttachment = useCallback(
    (key: string) => {
      // The removed button may have had the focus.
      editor.current?.focus();
      onRemoveAttachment?.(key);
    },
    [onRemoveAttachment],
  );
  const draftAttachments = useMemo(() => ({ attachments, removeAttachment }), [attachments, removeAttachment]);

  const attach = useCallback(
    (files: readonly File[]) => {
      if (files.length === 0) return;
      onAttachFiles?.(files).then(
        () => announce(`Attached ${files.map(({ name }) => showInvisibleCharacters(name)).join(', ')}`),
        (error: unknown) => {
          console.error('[Composer] failed to attach files:', loggableError(error));
          showToast('error', error instanceof Error ? error.message : 'Could not attach the file.');
        },
      );
    },
    [onAttachFiles],
  );

  const attachPicked = useCallback(
    (files: readonly File[]) => {
      // The user continues to type. If the focus stayed on the attach button, a space would open the file dialog again.
      editor.current?.focus();
      attach(files);
    },
    [attach],
  );

  const submit = useCallback(
    (action: ComposerAction) => {
      const draft = editor.current?.getText() ?? '';
      const bug = extractBugReportText(draft);
      const instructions = extractCompactInstructions(draft);
      if (bug !== null) {
        useUiStore.getState().openBugReport({ message: bug, reportType: 'bug' });
        onChange?.('');
      } else if (onCompactCommand && instructions !== null) {
        onCompactCommand(instructions || undefined);
        onChange?.('');
      } else if (action === 'steer' && onSteer) onSteer();
      else onSubmit?.();
    },
    [onCompactCommand, onChange, onSteer, onSubmit],
  );

  const buttons = useMemo(
    () => ({
      onAbort() {
        onAbort?.();
        editor.current?.focus();
      },
      onSubmit() {
        submit('queue');
        editor.current?.focus();
      },
    }),
    [onAbort, submit],
  );

  const submitEarly = useEffectEvent(() => {
    const action = earlyEnter.current;
    earlyEnter.current = undefined;
    if (action && !isBlocked) submit(action);
  });
  useEffect(() => {
    // If the user has left this draft since an early Enter, that Enter no longer counts.
    earlyEnter.current = undefined;
  }, [draftKey]);
  useEffect(() => {
    for (const attachment of attachments.filter(({ blobId }) => blobId === WITHDRAWN)) {
      earlyEnter.current = undefined;
      // The editor then removes the reference too.
      onRemoveAttachment?.(attachmentKey(attachment));
    }
  }, [attachments, onRemoveAttachment]);
  useEffect(() => {
    if (isComplete) submitEarly();
  }, [isComplete]);

  function handleEnter({ metaKey, ctrlKey, repeat }: KeyboardEvent) {
    // This key was held down when the editor received the focus, for example after it had answered a request.
    if (repeat) return;
    const action = metaKey || ctrlKey ? keyBinding.secondaryAction : keyBinding.primaryAction;
    if (!isComplete) earlyEnter.current = action;
    else if (!isBlocked) submit(action);
  }

  function handlePaste(event: React.ClipboardEvent) {
    const files = [...event.clipboardData.files];
    if (files.length === 0) return;
    event.preventDefault();
    for (const { name } of files.filter((file) => !isImageFile(file))) {
      showToast('error', `Only images can be pasted into the conversation (${name || 'unnamed file'}).`);
    }
    attach(files.filter(isImageFile));
  }

  function handleOversizedPaste(text: string) {
    onAttachFiles?.([new File([text], PASTED_TEXT_FILE_NAME, { type: 'text/plain' })]).then(
      () => showToast('info', `Pasted text (${text.length.toLocaleString('en-US')} chars) was added as an attachment.`),
      (error: unknown) => {
        console.error('[Composer] failed to attach pasted text:', loggableError(error));
        const advice = 'Could not attach the pasted text. Save it to a file and attach it with +.';
        showToast('error', error instanceof RemoteFileError ? error.message : advice);
      },
    );
  }

  return (
    <div
      // In a low window, the text shrinks and the buttons stay visible.
      className={cn('@container flex min-h-0 flex-col', className)}
      onClick={({ target, currentTarget }) => {
        // Clicks in a menu arrive here too, and the text field sets its own caret.
        const isOwn = target instanceof Element && currentTarget.contains(target);
        if (isOwn && !target.closest('button, input, [contenteditable], [data-context-gauge]')) editor.current?.focus();
      }}
    >
      <div
        className="flex min-h-0 flex-col rounded-xl border bg-surface shadow-md transition-colors focus-within:border-border-emphasis"
        // If the user types more or clicks anything, such as a queued prompt to edit, an earlier Enter no longer counts.
        onKeyDownCapture={({ key }) => {
          if (key.length === 1 || TYPING_KEYS.includes(key)) earlyEnter.current = undefined;
        }}
        onClickCapture={() => (earlyEnter.current = undefined)}
        // The whole card accepts files. Otherwise a file dropped beside the text would replace the page.
        onDragEnter={acceptFiles}
        onDragOver={acceptFiles}
        onDrop={(event) => {
          const files = [...event.dataTransfer.files];
          if (files.length === 0) return;
          event.preventDefault();
          if (disabled) return;
          // The user continues to type after the files.
          focusAtEnd(editor.current!.getEditor());
          attach(files);
        }}
      >
        {header && (
          <div className="shrink-0" onClick={(event) => event.stopPropagation()}>
            {header}
          </div>
        )}
        <div className="flex min-h-0 flex-col px-4 pt-3">
          <ComposerAttachmentsRow attachments={attachments} onRemove={onRemoveAttachment && removeAttachment} />
          <ComposerAttachmentsContext value={draftAttachments}>
            <RichEditor
              ref={editor}
              value={value}
              onChange={onChange}
              onKeyDown={handleEnter}
              onPaste={handlePaste}
              onOversizedPaste={onAttachFiles && handleOversizedPaste}
              title={title}
              placeholder={placeholder}
              autoFocus={autoFocus}
              disabled={disabled}
              compact={compact}
              availableCommands={availableCommands}
              isLoadingCommands={isLoadingCommands}
              fileSearchCwd={fileSearchCwd}
              filePrefix={filePrefix}
              baseRef={baseRef}
              onFileSearchChange={onFileSearchChange}
              onFileChipClick={onFileChipClick}
              plugins={<ImageReferencePlugin attachments={attachments} mentionsFiles={mentionsFiles} />}
            />
          </ComposerAttachmentsContext>
        </div>
        <div className="flex shrink-0 items-center justify-end gap-1 px-2 pt-1.5 pb-2 @max-3xs:flex-wrap">
          <ComposerToolbar {...toolbar} disabled={disabled} onFiles={attachPicked} />
          {(isStreaming || queueing) && canSubmit && (
            <ComposerKeyboardHint canSteer={isStreaming && steeringSupported} keyBinding={keyBinding} />
          )}
          <ComposerSendButton
            isStreaming={isStreaming}
            queues={isStreaming || queueing}
            disabled={isBlocked}
            isWaiting={!isComplete}
            {...buttons}
          />
        </div>
      </div>
    </div>
  );
}

interface ComposerAttachmentsRowProps {
  attachments: readonly FileAttachment[];
  onRemove?(key: string): void;
}

const ComposerAttachmentsRow = memo(function ComposerAttachmentsRow({
  attachments,
  onRemove,
}: ComposerAttachmentsRowProps) {
  const { imageAttachments } = partitionAttachments(attachments);
  if (imageAttachments.length === 0) return null;
  return (
    <div className="mb-2 flex max-h-30 shrink-0 flex-wrap items-center gap-2 overflow-x-hidden overflow-y-auto pt-1.5 pr-1.5 pb-0.5 low:max-h-14">
      <AttachmentThumbs images={imageAttachments} onRemove={onRemove} />
    </div>
  );
});
