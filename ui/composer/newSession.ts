// Where and how the next session of a mode starts, and how the user changes that. The draft and the choices are in the
// mode's store.
import { useEffect, useLayoutEffect, useRef } from 'react';
import { HOME_PROJECT_ID } from '@/shared/types/project';
import { LOCAL_SESSION_ENVIRONMENT, type SessionEnvironment, type SessionScope } from '@/shared/types/session';
import { CHECKED_OUT } from '@/shared/utils/gitRefs';
import { resolveModeDefaults } from '@/ui/foundation/configDefaults';
import { type LaunchChoices, newSessionDraftId } from '@/ui/foundation/session/drafts';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { hasDraft, updateSession } from '@/ui/foundation/session/sessionRecord';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import type { FirstPrompt, SessionStoreValues, SessionViewState } from '@/ui/foundation/session/types';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useConfig } from '@/ui/foundation/useConfig';
import { useGitStart, useRepoProblem } from './launch/branches';
import { isLaunchProject, projectIdsWithDraft, useLaunchProject } from './launch/projectState';

export type NewSession = ReturnType<typeof useNewSession>;

/** What the session is created from when the user sends the draft. */
export type NewSessionInput = Pick<NewSession, 'scope' | 'draftId' | 'selectedProjectId' | 'folderPath' | 'settings'>;

/** The prompt that was sent from this draft's composer and whose session will replace the composer. */
export const promptOnItsWay = ({ firstPrompts }: SessionStoreValues, draftId: string): FirstPrompt | undefined =>
  firstPrompts.find((prompt) => prompt.draftId === draftId && prompt.ownsComposer);

/** For the composer on screen. Nothing here changes while the user types. */
export function useNewSession(scope: SessionScope) {
  const store = useSessionStoreRef();
  const project = useLaunchProject(scope);
  const { selectedProjectId, folderPath } = project;
  const draftId = newSessionDraftId(scope, selectedProjectId);
  useCarriedChoices(store, draftId);
  useOrphanedDrafts(store, project);
  const sentText = useSessionStore((state) => promptOnItsWay(state, draftId)?.prompt);
  const choices = useSessionStore(({ sessions }) => sessions[draftId]?.choices);

  const { codeDefaults, chatDefaults, remoteWorkspace } = useConfig();
  const defaults = resolveModeDefaults(scope, codeDefaults, chatDefaults);
  const { model = defaults.model, permissionMode = defaults.permissionMode, isWorktree = true } = choices ?? {};
  const workspace = scope === 'code' ? remoteWorkspace : null;
  const isRemote = workspace !== null && choices?.environment === 'remote';
  const environment: SessionEnvironment = isRemote
    ? { kind: 'remote', workspaceId: workspace.workspaceId }
    : LOCAL_SESSION_ENVIRONMENT;

  const codeFolder = scope === 'code' ? folderPath : undefined;
  const git = useGitStart(codeFolder, choices?.branch);
  const problem = useRepoProblem(isRemote ? undefined : codeFolder);
  const hasWorktree = problem === undefined && (isRemote || isWorktree);
  // In the user's own checkout, the branch must stay unless the user has picked another one. This page may not know yet
  // that it has changed.
  const baseRef = (hasWorktree && git ? git.baseRef : choices?.branch) ?? CHECKED_OUT;

  return {
    ...project,
    scope,
    draftId,
    /** The prompt whose session is being created. */
    sentText,
    /** Whether the user can choose between this computer and a remote workspace. */
    hasWorkspace: workspace !== null,
    isRemote,
    git,
    problem,
    // In a worktree, the agent works at the top of the repository.
    paths: {
      fileSearchCwd: folderPath,
      filePrefix: '',
      ...(git && hasWorktree && { filePrefix: git.prefix, baseRef }),
    },
    settings: {
      model,
      permissionMode,
      environment,
      // If there is a problem, the controls say that the session works in the folder as it is. Otherwise the main process
      // looks for a repository itself. What the page knows may be missing or outdated, and the session would then work in
      // the user's own checkout.
      ...(codeFolder && problem === undefined ? { isWorktree, baseRef } : { isWorktree: false }),
    },
    choose: (chosen: LaunchChoices) => store.getState().choose(draftId, chosen),
    write(text: string) {
      // Keeps the project that the text is typed for, even if the list of projects changes. Otherwise the text would
      // disappear.
      project.pick(selectedProjectId);
      store.getState().setDraft(draftId, text);
    },
  };
}

/**
 * Choices belong to the text that they were made for, until its session has been created. Without text, they follow the
 * user to another project, and are discarded when the composer closes.
 */
function useCarriedChoices(store: ModeSessionStore, draftId: string): void {
  const before = useRef<string>(undefined);
  useLayoutEffect(() => {
    const state = store.getState();
    const hasText = (draft: SessionViewState) => hasDraft(draft) || !!promptOnItsWay(state, draft.sessionId);
    const left = state.sessions[before.current ?? ''];
    before.current = draftId;
    // This project may not have the same branch.
    const choices = left && !hasText(left) ? { ...left.choices, branch: undefined } : undefined;
    updateSession(store, draftId, (draft) => (hasText(draft) ? draft : { ...draft, choices }));
  }, [store, draftId]);
}

/**
 * Moves the drafts of deleted projects to Home, because the user can't select those projects any more. They must not get
 * into another project's prompt, which may be for somebody else. A draft that is on screen stays there.
 */
function useOrphanedDrafts(
  store: ModeSessionStore,
  { selectedProjectId, projects, lastPick, pick }: ReturnType<typeof useLaunchProject>,
): void {
  const areProjectsKnown = useProjectStore(({ loaded }) => loaded) && selectedProjectId !== undefined;
  const orphan = useSessionStore(
    (state) => areProjectsKnown && projectIdsWithDraft(state).find((id) => !isLaunchProject(projects, id)),
  );
  useEffect(() => {
    if (!orphan) return;
    const { scope, choose, moveDraft } = store.getState();
    const orphanId = newSessionDraftId(scope, orphan);
    // The chosen branch belongs to the deleted project.
    choose(orphanId, { branch: undefined });
    moveDraft(orphanId, newSessionDraftId(scope, HOME_PROJECT_ID));
    if (orphan === lastPick) pick(HOME_PROJECT_ID);
  }, [store, orphan, lastPick, pick]);
}
