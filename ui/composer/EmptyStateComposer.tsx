// The composer of a session that does not exist yet: its first prompt, and how it starts.
import { useCallback, useEffect, useMemo, useRef } from 'react';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { LOCAL_SESSION_ENVIRONMENT, type PermissionMode } from '@/shared/types/session';
import { useOpenFile } from '@/ui/components/workspace/openFile';
import { resolveModeDefaults } from '@/ui/foundation/configDefaults';
import { errorMessage, withoutWords } from '@/ui/foundation/errorMessage';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { announceWhenSeen } from '@/ui/foundation/kit/StatusRegion';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { showToast } from '@/ui/foundation/toast';
import { useConfig } from '@/ui/foundation/useConfig';
import { useAutoModelTooltipOverlay } from './autoModelCard';
import { useAvailableCommands, usePrewarmCommandDiscovery } from './availableCommands';
import { choose, composeDraft, leaveChoices, useChoices, useSentPrompts, useSlotAttachments } from './composeDraft';
import { Composer } from './Composer';
import type { RichEditorHandle } from './editor/RichEditor';
import { makeInlineAttachHandler } from './inlineAttach';
import { CHECKED_OUT, useGitStart } from './launch/branches';
import { useLaunchEnvironment } from './launch/environment';
import { EmptyStateProjectControls } from './launch/EmptyStateProjectControls';
import { TrustWarningBanner, usePathTrust } from './launch/folderTrust';
import { isLaunchProject, useLaunchProject } from './launch/projectState';
import type { NewSessionInput } from './newSession';
import { stageAttachment } from './stageAttachments';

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
   * Creates the session and hands it the first prompt; that may take as long as a checkout. The composer is emptied at
   * once. What was typed since goes to the new session with `moveTo` of the same `composeDraft`. Fails when there is no
   * session: text and attachments then come back, and the user is told.
   */
  onSubmit(input: NewSessionInput): Promise<void> | void;
}

export function EmptyStateComposer({ mode, onSubmit }: EmptyStateComposerProps) {
  const { title, placeholder } = MODE_COPY[mode];
  const store = useSessionStoreRef();
  const launch = useLaunchProject(mode);
  const project = mode === 'chat' ? undefined : launch;
  const projectId = project?.projectId;
  const draft = useMemo(() => composeDraft(store, projectId), [store, projectId]);
  const sentPrompt = useSentPrompts((slots) => slots[draft.slot]);
  const isSubmitting = sentPrompt !== undefined;
  const drafts = useSessionStore((state) => state.composeDrafts);
  const text = drafts[draft.key] ?? '';
  const areProjectsKnown = useProjectStore((state) => state.loaded);
  const orphan =
    project && areProjectsKnown && Object.keys(drafts).find((id) => !isLaunchProject(project.projects, id));
  useEffect(() => {
    // Nobody could choose the deleted project any more to find what was typed for it.
    if (orphan) draft.giveBack(composeDraft(store, orphan).take());
  }, [store, draft, orphan]);
  const attachments = useSlotAttachments(draft.slot);
  const { codeDefaults, chatDefaults, remoteWorkspace } = useConfig();
  const defaults = resolveModeDefaults(mode, codeDefaults, chatDefaults);
  const { model = defaults.model, permissionMode = defaults.permissionMode, isWorktree = true } = useChoices(mode);
  const codeFolder = mode === 'code' ? project?.folderPath : undefined;
  const gitStart = useGitStart(codeFolder);
  const environment = useLaunchEnvironment(mode, remoteWorkspace) ?? LOCAL_SESSION_ENVIRONMENT;
  const paths = {
    fileSearchCwd: project?.folderPath,
    // With a checkout of its own, the agent works at the repository's top.
    filePrefix: gitStart && (gitStart.isWorktree || environment.kind === 'remote') ? gitStart.prefix : '',
  };
  const cwd = usePrewarmCommandDiscovery(mode, projectId, mode === 'code' ? isWorktree : undefined);
  const { availableCommands, isLoadingCommands } = useAvailableCommands({ sessionId: null, cwd });
  const editor = useRef<RichEditorHandle>(null);
  const autoModelCard = useAutoModelTooltipOverlay(model, editor);
  // It would lie over what the user types.
  const hasRoomForCard = mode === 'code' && text === '' && !isSubmitting;
  const { result: folderTrust, trust } = usePathTrust(projectId);
  useEffect(() => () => leaveChoices(store), [store]);
  const openFile = useOpenFile(project?.folderPath);
  const chooseModel = useCallback((chosen: string) => choose(mode, { model: chosen }), [mode]);
  const choosePermissionMode = useCallback(
    (chosen: string) => choose(mode, { permissionMode: chosen as PermissionMode }),
    [mode],
  );

  const stage = useCallback(
    async (file: File, name: string) => {
      const attachment = await stageAttachment(file, name);
      draft.attach(attachment);
      return attachment.path;
    },
    [draft],
  );
  const attachFile = (file: File, name: string) =>
    // A remote agent cannot read a file of this machine by its path.
    environment.kind === 'remote' ? stage(file, name) : makeInlineAttachHandler(editor, paths, stage)(file, name);

  async function submit() {
    if (isSubmitting || text.trim() === '') return;
    const prompt = draft.take();
    const description = prompt.text.trim();
    useSentPrompts.setState({ [draft.slot]: { text: description, attachments: prompt.attachments } });
    try {
      await onSubmit({
        description,
        permissionMode,
        model,
        attachments: prompt.attachments,
        environment,
        projectId,
        // The main process looks for a repository itself. What is known here may be missing or old, and the session would
        // work in the user's own checkout.
        isWorktree: !!codeFolder && isWorktree,
        baseRef: gitStart?.baseRef ?? (codeFolder ? CHECKED_OUT : undefined),
      });
    } catch (error) {
      console.error('Failed to submit', withoutWords(error));
      draft.giveBack(prompt);
      showToast('error', errorMessage(error));
    } finally {
      useSentPrompts.setState({ [draft.slot]: undefined });
    }
  }

  function change(next: string) {
    // The project that a text is typed for stays, also when the list of projects changes: the text would go out of sight.
    project?.pick(project.projectId);
    draft.setText(next);
  }

  return (
    <>
      {project && <EmptyStateProjectControls mode={mode} />}
      <Composer
        scope={mode}
        title={title}
        // Until the session shows it; an empty field would look as if the words were lost.
        placeholder={sentPrompt === undefined ? placeholder : imageReferenceWireText(sentPrompt.text)}
        editorRef={editor}
        autoFocus
        draftKey={draft.slot}
        value={text}
        onChange={change}
        onSubmit={() => void submit()}
        canSubmit={!isSubmitting}
        availableCommands={availableCommands}
        isLoadingCommands={isLoadingCommands}
        {...paths}
        model={model}
        modelSelectorOverlay={hasRoomForCard && autoModelCard}
        onModelChange={chooseModel}
        permissionMode={permissionMode}
        onPermissionModeChange={choosePermissionMode}
        attachments={attachments}
        onAttachFile={attachFile}
        onRemoveAttachment={draft.detach}
        onFileChipClick={(path) =>
          openFile(path.startsWith(paths.filePrefix) ? path.slice(paths.filePrefix.length) : path)
        }
      />
      {/* What comes and goes here moves nothing above it. */}
      <div className="flex-1">
        <TrustWarningBanner
          result={folderTrust}
          projectName={project?.name ?? 'project'}
          onTrust={() => {
            // The button goes with the banner.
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
