// The composer for a session that doesn't exist yet: its first prompt and its start settings.
import { useRef } from 'react';
import { attachmentDisplayName, isFileReference, REMOTE_FILE_REFUSAL } from '@/shared/utils/attachments';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import type { PermissionMode } from '@/shared/types/session';
import { useOpenFile } from '@/ui/components/workspace/openFile';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { announceWhenSeen } from '@/ui/foundation/kit/StatusRegion';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { hasDraft } from '@/ui/foundation/session/sessionRecord';
import { showToast } from '@/ui/foundation/toast';
import { type AttachFile, attachFiles, stageAttachment } from './attachFiles';
import { useAutoModelTooltipOverlay } from './autoModelCard';
import { useAvailableCommands, usePrewarmCommandDiscovery } from './availableCommands';
import { Composer, type ComposerProps } from './Composer';
import { type NewSessionInput, useNewSession } from './newSession';
import { $getOutsideFiles } from './editor/fileMentions';
import type { RichEditorHandle } from './editor/RichEditor';
import { makeInlineAttachHandler } from './inlineAttach';
import { EmptyStateProjectControls } from './launch/EmptyStateProjectControls';
import { TrustWarningBanner, usePathTrust } from './launch/folderTrust';

const MODE_COPY = {
  chat: { title: 'New chat prompt input', placeholder: 'Ask anything…' },
  design: {
    title: 'New design artifact prompt input',
    placeholder: 'Describe a prototype, presentation, or screen to design…',
  },
  code: { title: 'New code session prompt input', placeholder: 'Plan, Build, / for skills, @ for context' },
} as const;

export interface EmptyStateComposerProps {
  mode: keyof typeof MODE_COPY;
  /** Sends the draft and creates the session, which then replaces this composer. */
  onSubmit(input: NewSessionInput): void;
}

export function EmptyStateComposer({ mode, onSubmit }: EmptyStateComposerProps) {
  const { title, placeholder } = MODE_COPY[mode];
  const newSession = useNewSession(mode);
  const { draftId, selectedProjectId, name, sentText, isRemote, paths, settings, choose, write } = newSession;
  const isSubmitting = sentText !== undefined;
  const store = useSessionStoreRef();
  const isEmpty = useSessionStore(({ sessions }) => !sessions[draftId]?.draft);
  const cwd = usePrewarmCommandDiscovery(mode, selectedProjectId, settings.isWorktree);
  const { availableCommands, isLoadingCommands } = useAvailableCommands({ sessionId: null, cwd });
  const editor = useRef<RichEditorHandle>(null);
  const autoModelCard = useAutoModelTooltipOverlay(settings.model, editor);
  const { result: folderTrust, trust } = usePathTrust(selectedProjectId);
  const openFile = useOpenFile(paths.fileSearchCwd);

  function attach(files: readonly File[]): Promise<void> {
    const { sessions, activeSessionId } = store.getState();
    // While the user was choosing the files, the new session may have appeared, and has then taken the text with it.
    const isReplaced = !editor.current && !hasDraft(sessions[draftId]!);
    const stage: AttachFile = (file, suggestedName) => stageAttachment(file, suggestedName, isRemote);
    // A remote agent can't read local files by their path.
    const onAttachFile = isRemote ? stage : makeInlineAttachHandler(editor, paths, stage);
    return attachFiles(store, (isReplaced && activeSessionId) || draftId, files, onAttachFile);
  }

  /** The name of a file that the agent would have to read on this computer. */
  function localFile(): string | undefined {
    const attached = store.getState().sessions[draftId]!.attachments.find(isFileReference);
    return attached ? attachmentDisplayName(attached) : editor.current?.getEditor().read($getOutsideFiles)[0];
  }

  function submit() {
    // The user may have chosen the remote workspace after adding the file.
    const refused = isRemote ? localFile() : undefined;
    if (refused === undefined) onSubmit(newSession);
    else showToast('error', `Could not send ${refused}: ${REMOTE_FILE_REFUSAL}`);
  }

  return (
    <>
      {mode !== 'chat' && <EmptyStateProjectControls newSession={newSession} />}
      <DraftComposer
        scope={mode}
        title={title}
        // Shows the sent text until the session appears. If the field were empty, the text would seem to be lost.
        placeholder={isSubmitting ? imageReferenceWireText(sentText.trim()) : placeholder}
        editorRef={editor}
        autoFocus
        draftKey={draftId}
        onChange={write}
        onSubmit={submit}
        canSubmit={!isSubmitting}
        availableCommands={availableCommands}
        isLoadingCommands={isLoadingCommands}
        {...paths}
        model={settings.model}
        onModelChange={(model) => choose({ model })}
        // The card would cover what the user types.
        modelSelectorOverlay={mode === 'code' && isEmpty && !isSubmitting && autoModelCard}
        permissionMode={settings.permissionMode}
        onPermissionModeChange={(permissionMode) => choose({ permissionMode: permissionMode as PermissionMode })}
        // The session that is being created has menus of its own.
        areSettingsFixed={isSubmitting}
        onAttachFiles={attach}
        onRemoveAttachment={(key) => store.getState().removeAttachment(draftId, key)}
        mentionsFiles={!isRemote}
        onFileChipClick={(path) =>
          openFile(path.startsWith(paths.filePrefix) ? path.slice(paths.filePrefix.length) : path)
        }
      />
      {/* Content that appears or disappears here doesn't move anything above it. */}
      <div className="flex-1">
        <TrustWarningBanner
          result={folderTrust}
          projectName={name ?? 'project'}
          onTrust={() => {
            // The button disappears with the banner.
            editor.current?.focus();
            void trust();
          }}
        />
        <div className="flex h-6 items-end justify-center">{isSubmitting && <PreparingSessionIndicator />}</div>
      </div>
    </>
  );
}

/** Reads the draft itself, so that nothing else renders while the user types. */
function DraftComposer({ draftKey, ...props }: ComposerProps & { draftKey: string }) {
  const draft = useSessionStore(({ sessions }) => sessions[draftKey]);
  return <Composer {...props} draftKey={draftKey} value={draft?.draft} attachments={draft?.attachments} />;
}

export const PreparingSessionIndicator = () => (
  <div
    onAnimationStart={announceWhenSeen}
    className="flex animate-fade-in-late items-center gap-2 text-xs text-muted-foreground"
  >
    <Spinner size="sm" className="text-accent" />
    Preparing your session…
  </div>
);
