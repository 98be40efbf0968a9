// The composer for a session that doesn't exist yet: its first prompt and its start options.
import { useEffect, useMemo, useRef } from 'react';
import { useShallow } from 'zustand/shallow';
import { attachmentDisplayName, isFileReference, REMOTE_FILE_REFUSAL } from '@/shared/utils/attachments';
import { CHECKED_OUT } from '@/shared/utils/gitRefs';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { LOCAL_SESSION_ENVIRONMENT, type PermissionMode } from '@/shared/types/session';
import { invalidateRepoCache } from '@/ui/components/workspace/invalidateRepoCache';
import { useOpenFile } from '@/ui/components/workspace/openFile';
import { resolveModeDefaults } from '@/ui/foundation/configDefaults';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { fetchParts } from '@/ui/foundation/kit/afterFirstScreen';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { announceWhenSeen } from '@/ui/foundation/kit/StatusRegion';
import { queryClient } from '@/ui/foundation/queryClient';
import { newSessionDraftId } from '@/ui/foundation/session/drafts';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { hasDraft } from '@/ui/foundation/session/sessionRecord';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { showToast } from '@/ui/foundation/toast';
import { useConfig } from '@/ui/foundation/useConfig';
import { attachFiles, stageFile } from './attachFiles';
import { useAutoModelTooltipOverlay } from './autoModelCard';
import { useAvailableCommands, usePrewarmCommandDiscovery } from './availableCommands';
import { projectIdsWithDraft, promptOnItsWay, useShownDraft } from './composeDraft';
import { Composer } from './Composer';
import { $getOutsideFiles } from './editor/fileMentions';
import type { RichEditorHandle } from './editor/RichEditor';
import { mentionOrStage } from './inlineAttach';
import { useGitStart, useRepoProblem } from './launch/branches';
import { launchEnvironment } from './launch/environment';
import { EmptyStateProjectControls } from './launch/EmptyStateProjectControls';
import { TrustWarningBanner, usePathTrust } from './launch/folderTrust';
import { isLaunchProject, useLaunchProject } from './launch/projectState';
import type { NewSessionInput } from './newSession';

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
  /**
   * Creates the session and passes it the first prompt, which may take as long as a checkout. The composer is emptied
   * immediately; text typed since then belongs to the new session. Rejects if no session was created: the draft then
   * returns, and the user sees an error.
   */
  onSubmit(input: NewSessionInput): Promise<void> | void;
}

export function EmptyStateComposer({ mode, onSubmit }: EmptyStateComposerProps) {
  const { title, placeholder } = MODE_COPY[mode];
  const store = useSessionStoreRef();
  const launch = useLaunchProject(mode);
  const project = mode === 'chat' ? undefined : launch;
  const projectId = project?.projectId;
  const draftId = newSessionDraftId(mode, projectId);
  useShownDraft(store, draftId);
  const draft = useSessionStore(({ sessions }) => sessions[draftId]);
  const text = draft?.draft ?? '';
  const sentText = useSessionStore((state) => promptOnItsWay(state, draftId)?.prompt);
  const isSubmitting = sentText !== undefined;
  const unsent = useSessionStore(useShallow(projectIdsWithDraft));
  const areProjectsKnown = useProjectStore((state) => state.loaded);
  const orphan = project && areProjectsKnown && unsent.find((id) => !isLaunchProject(project.projects, id));
  useEffect(() => {
    if (!orphan) return;
    // The draft belongs to a deleted project, which the user can't select any more. Move it here, so that it is
    // visible.
    const orphanId = newSessionDraftId(mode, orphan);
    const { choose, moveDraft } = store.getState();
    // The chosen branch belongs to the deleted project.
    choose(orphanId, { branch: undefined });
    moveDraft(orphanId, draftId);
  }, [store, mode, draftId, orphan]);
  const { codeDefaults, chatDefaults, remoteWorkspace } = useConfig();
  const defaults = resolveModeDefaults(mode, codeDefaults, chatDefaults);
  const { model = defaults.model, permissionMode = defaults.permissionMode, isWorktree = true } = draft?.choices ?? {};
  const codeFolder = mode === 'code' ? project?.folderPath : undefined;
  const gitStart = useGitStart(codeFolder, draft?.choices);
  const environment =
    launchEnvironment(mode, remoteWorkspace, draft?.choices?.environment) ?? LOCAL_SESSION_ENVIRONMENT;
  const isRemote = environment.kind === 'remote';
  const repoProblem = useRepoProblem(isRemote ? undefined : codeFolder);
  const hasWorktree = isRemote || (isWorktree && repoProblem === undefined);
  const paths = {
    fileSearchCwd: project?.folderPath,
    // In a worktree, the agent works at the top of the repository.
    filePrefix: gitStart && hasWorktree ? gitStart.prefix : '',
  };
  const cwd = usePrewarmCommandDiscovery(mode, projectId, mode === 'code' ? isWorktree : undefined);
  const { availableCommands, isLoadingCommands } = useAvailableCommands({ sessionId: null, cwd });
  const editor = useRef<RichEditorHandle>(null);
  const autoModelCard = useAutoModelTooltipOverlay(model, editor);
  // The card would cover what the user types.
  const hasRoomForCard = mode === 'code' && text === '' && !isSubmitting;
  const { result: folderTrust, trust } = usePathTrust(projectId);
  const openFile = useOpenFile(project?.folderPath);
  const handlers = useMemo(() => {
    const { choose, removeAttachment } = store.getState();
    return {
      onModelChange: (chosen: string) => choose(draftId, { model: chosen }),
      onPermissionModeChange: (chosen: string) => choose(draftId, { permissionMode: chosen as PermissionMode }),
      onRemoveAttachment: (key: string) => removeAttachment(draftId, key),
    };
  }, [store, draftId]);

  function attach(files: readonly File[]): Promise<void> {
    const { sessions, activeSessionId } = store.getState();
    // While the user was choosing the files, the new session may have appeared, and has then taken the text with it.
    const isReplaced = !editor.current && !hasDraft(sessions[draftId]!);
    return attachFiles(store, (isReplaced && activeSessionId) || draftId, files, (file, id) =>
      // A remote agent can't read local files by their path.
      isRemote ? stageFile(file, true) : mentionOrStage(file, id, editor, paths),
    );
  }

  /** The names of the files that the agent would have to read on this computer. */
  const localFiles = (): string[] => [
    ...(draft?.attachments ?? []).filter(isFileReference).map((attachment) => attachmentDisplayName(attachment)),
    ...(editor.current?.getEditor().read($getOutsideFiles) ?? []),
  ];

  async function submit() {
    if (isSubmitting || text.trim() === '') return;
    // The user may have chosen the remote workspace after adding these files.
    const [localFile] = isRemote ? localFiles() : [];
    if (localFile !== undefined) return showToast('error', `Could not send ${localFile}: ${REMOTE_FILE_REFUSAL}`);
    const { submitFirstPrompt, settleFirstPrompt } = store.getState();
    const sent = submitFirstPrompt(draftId);
    // If there is a problem, the controls have said that the session works in the folder as it is.
    const repoFolder = repoProblem === undefined ? codeFolder : undefined;
    // In the user's own checkout, the branch must stay unless the user has picked another one. This page may not know
    // yet that it has changed.
    const shownRef = hasWorktree ? gitStart?.baseRef : undefined;
    try {
      // The session's own composer replaces this one. If its code were still loading, typed text would be lost.
      await fetchParts();
      await onSubmit({
        promptId: sent.id,
        firstPrompt: sent.prompt.trim(),
        permissionMode,
        model,
        attachments: sent.attachments,
        environment,
        projectId,
        // The main process looks for a repository itself. What the page knows may be missing or outdated, and the
        // session would then work in the user's own checkout.
        isWorktree: !!repoFolder && isWorktree,
        baseRef: repoFolder && (draft?.choices?.branch ?? shownRef ?? CHECKED_OUT),
      });
      settleFirstPrompt(sent, true);
    } catch (error) {
      console.error('Failed to submit', loggableError(error));
      settleFirstPrompt(sent, false);
      showToast('error', errorMessage(error));
      // The controls may have offered something that git can't do any more.
      if (codeFolder) invalidateRepoCache(queryClient, codeFolder);
    }
  }

  function change(next: string) {
    // Keeps the project that the text is typed for, even if the list of projects changes. Otherwise the text would
    // disappear.
    project?.pick(project.projectId);
    store.getState().setDraft(draftId, next);
  }

  return (
    <>
      {project && <EmptyStateProjectControls mode={mode} />}
      <Composer
        scope={mode}
        title={title}
        // Shows the sent text until the session appears. If the field were empty, the text would seem to be lost.
        placeholder={isSubmitting ? imageReferenceWireText(sentText.trim()) : placeholder}
        editorRef={editor}
        autoFocus
        draftKey={draftId}
        value={text}
        onChange={change}
        onSubmit={() => void submit()}
        canSubmit={!isSubmitting}
        availableCommands={availableCommands}
        isLoadingCommands={isLoadingCommands}
        {...paths}
        model={model}
        modelSelectorOverlay={hasRoomForCard && autoModelCard}
        permissionMode={permissionMode}
        attachments={draft?.attachments}
        {...handlers}
        onAttachFiles={attach}
        mentionsFiles={!isRemote}
        onFileChipClick={(path) =>
          openFile(path.startsWith(paths.filePrefix) ? path.slice(paths.filePrefix.length) : path)
        }
      />
      {/* Content that appears or disappears here doesn't move anything above it. */}
      <div className="flex-1">
        <TrustWarningBanner
          result={folderTrust}
          projectName={project?.name ?? 'project'}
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

export const PreparingSessionIndicator = () => (
  <div
    onAnimationStart={announceWhenSeen}
    className="flex animate-fade-in-late items-center gap-2 text-xs text-muted-foreground"
  >
    <Spinner size="sm" className="text-accent" />
    Preparing your session…
  </div>
);
