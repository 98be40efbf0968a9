// Which sections of a sidebar are collapsed. For projects this is stored across restarts, for other sections it lasts
// as long as the sidebar is mounted.
import { useCallback, useEffect, useState } from 'react';
import { create } from 'zustand';
import type { SessionScope } from '@/shared/types/session';
import { isProjectGroupSectionKey, projectGroupSectionKey } from '@/shared/utils/projects';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';

/** Keys have the form `mode:sectionKey`. */
type Sections = Readonly<Record<string, boolean>>;

/** The stored state, overridden by the user's changes since startup. */
const useProjectSections = create<Sections>()(() => ({}));
let reading: Promise<void> | undefined;

function readOnce(): void {
  reading ??= ipc.getUiState().then(
    ({ sidebar }) => useProjectSections.setState((changed) => ({ ...sidebar.collapsedSections, ...changed })),
    (error: unknown) => {
      reading = undefined;
      console.error('[useSidebarCollapsedSections] failed to load state', loggableError(error));
    },
  );
}

function store(key: string, value: boolean): void {
  useProjectSections.setState({ [key]: value });
  ipc
    .setUiState('sidebar', { collapsedSections: { [key]: value } })
    .catch((error: unknown) =>
      console.error('[useSidebarCollapsedSections] failed to persist key', loggableError(error)),
    );
}

/** Expands the project in which a session is created, so that the user sees the session. */
export function unfoldProject(scope: SessionScope, projectId: string): void {
  const key = `${scope}:${projectGroupSectionKey(projectId)}`;
  if (useProjectSections.getState()[key]) store(key, false);
}

export function useSidebarCollapsedSections(scope: SessionScope) {
  useEffect(readOnce, []);
  const ofProjects = useProjectSections();
  const [others, setOthers] = useState<Sections>({});
  const isCollapsed = (sectionKey: string): boolean =>
    (isProjectGroupSectionKey(sectionKey) ? ofProjects : others)[`${scope}:${sectionKey}`] === true;
  const setSectionCollapsed = useCallback(
    (sectionKey: string, value: boolean) => {
      const key = `${scope}:${sectionKey}`;
      if (isProjectGroupSectionKey(sectionKey)) store(key, value);
      else setOthers((known) => ({ ...known, [key]: value }));
    },
    [scope],
  );
  return { isCollapsed, setSectionCollapsed };
}
