// Which sections of a sidebar are folded. Those of projects are remembered across restarts, the others for as long as
// the sidebar shows.
import { useCallback, useEffect, useState } from 'react';
import { create } from 'zustand';
import type { SessionScope } from '@/shared/types/session';
import { isProjectGroupSectionKey, projectGroupSectionKey } from '@/shared/utils/projects';
import { withoutWords } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';

/** By mode, colon and section key. */
type Sections = Readonly<Record<string, boolean>>;

/** What was stored, and over it what the user has changed since. */
const useProjectSections = create<Sections>()(() => ({}));
let reading: Promise<void> | undefined;

function readOnce(): void {
  reading ??= ipc.getUiState().then(
    ({ sidebar }) => useProjectSections.setState((changed) => ({ ...sidebar.collapsedSections, ...changed })),
    (error: unknown) => {
      reading = undefined;
      console.error('[useSidebarCollapsedSections] failed to load state', withoutWords(error));
    },
  );
}

function store(key: string, value: boolean): void {
  useProjectSections.setState({ [key]: value });
  ipc
    .setUiState('sidebar', { collapsedSections: { [key]: value } })
    .catch((error: unknown) =>
      console.error('[useSidebarCollapsedSections] failed to persist key', withoutWords(error)),
    );
}

/** For a session that begins there: the user sees where it went. */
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
