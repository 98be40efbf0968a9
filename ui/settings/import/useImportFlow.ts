// The steps of an import: the agent searches, the user selects, and the agent imports the selection.
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { AGENT_UNSUPPORTED } from '@/shared/acp/protocol';
import type { ImportApplyResult, ImportDiscovery } from '@/shared/acp/results';
import { errorMessage, isIpcError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { showToast } from '@/ui/foundation/toast';
import { isImported, reconcileApplyResult } from './applyResult';
import {
  type AlreadySetUp,
  buildApplySelection,
  filterDiscovery,
  hasItems,
  type ImportChoice,
  importableItemsExist,
  type ImportSources,
  NOTHING_SET_UP,
} from './selection';

/** The phases that are reported to the caller. */
export type ImportPhase = 'discovering' | 'settled' | 'selecting' | 'outcome';

export interface ImportStepProps {
  /** Called at most once: when the user leaves, or if there is nothing to do. */
  onComplete: () => void;
  onPhaseChange?: (phase: ImportPhase) => void;
  /** What to do if there is nothing to import: show a message, or complete without one. */
  emptyDiscoveryBehavior?: 'complete' | 'message';
}

const ALL: ImportChoice = { skills: true, mcpServers: true, items: {} };

export function useImportFlow({ onComplete, onPhaseChange, emptyDiscoveryBehavior = 'complete' }: ImportStepProps) {
  const [phase, setPhase] = useState<ImportPhase | 'applying' | 'everythingSetUp'>('discovering');
  const [discovery, setDiscovery] = useState<ImportDiscovery>();
  const [error, setError] = useState<string>();
  const [result, setResult] = useState<ImportApplyResult>();
  const [choice, setChoice] = useState(ALL);
  const [sources, setSources] = useState<ImportSources>({});
  const [installedSkillNames, setInstalledSkillNames] = useState<ReadonlySet<string>>();
  const servers = useHarnessMcpStore(({ view }) => view?.servers);
  const alreadySetUp = useMemo(
    (): AlreadySetUp => ({
      installedSkillNames: installedSkillNames ?? NOTHING_SET_UP.installedSkillNames,
      configuredServerNames: new Set(servers?.map(({ id }) => id)),
    }),
    [installedSkillNames, servers],
  );
  const included = useMemo(() => discovery && filterDiscovery(discovery, sources), [discovery, sources]);
  /** Set once the user has left. After that, only the failure of an import is reported. */
  const isOver = useRef(false);

  function enter(next: ImportPhase): void {
    setPhase(next);
    onPhaseChange?.(next);
  }

  function complete(): void {
    if (isOver.current) return;
    isOver.current = true;
    onComplete();
  }

  async function readSetUp(): Promise<void> {
    const [names] = await Promise.all([
      ipc.importInstalledSkills().catch(() => []),
      useHarnessMcpStore.getState().loadConfig(),
    ]);
    setInstalledSkillNames(new Set(names));
  }

  const begin = useEffectEvent(() => onPhaseChange?.('discovering'));

  const settle = useEffectEvent((found: ImportDiscovery) => {
    if (isOver.current) return;
    setDiscovery(found);
    enter('settled');
    if (found.apps.some(hasItems)) void readSetUp();
    else if (emptyDiscoveryBehavior === 'complete') complete();
  });

  const fail = useEffectEvent((thrown: unknown) => {
    if (isOver.current) return;
    // During the onboarding, the user can't do anything about an outdated agent, so skip the import.
    const isUnsupported = isIpcError(thrown) && thrown.code === AGENT_UNSUPPORTED;
    if (isUnsupported && emptyDiscoveryBehavior === 'complete') return complete();
    setError(errorMessage(thrown));
    enter('settled');
  });

  useEffect(() => {
    isOver.current = false;
    begin();
    ipc.importDiscover().then(settle, fail);
    return () => void (isOver.current = true);
  }, []);

  async function applySelected(): Promise<void> {
    if (!discovery || !included || phase === 'applying' || !installedSkillNames) return;
    const selection = buildApplySelection(included, choice, alreadySetUp);
    if (selection.skills.length + selection.mcpServers.length === 0) {
      const { configuredServerNames } = alreadySetUp;
      const isAllSetUp = !importableItemsExist(discovery, installedSkillNames, configuredServerNames);
      if (isAllSetUp && emptyDiscoveryBehavior === 'message') setPhase('everythingSetUp');
      else complete();
      return;
    }
    setError(undefined);
    setPhase('applying');
    try {
      const answer = await ipc.importApply(selection);
      const { loadConfig, retryRestart } = useHarnessMcpStore.getState();
      void loadConfig();
      // The agent reads its servers only on startup, so restart it if there are new ones.
      if (answer.results.some((item) => item.kind === 'mcpServer' && isImported(item))) void retryRestart();
      if (isOver.current) return;
      setResult(reconcileApplyResult(selection, answer));
      enter('outcome');
    } catch (thrown) {
      if (isOver.current) return showToast('error', `The import failed. ${errorMessage(thrown)}`);
      setError(errorMessage(thrown));
      setPhase('selecting');
    }
  }

  return {
    phase,
    discovery,
    included,
    error,
    result,
    choice,
    setChoice,
    sources,
    setSources,
    alreadySetUp,
    isReady: installedSkillNames !== undefined,
    enter,
    complete,
    applySelected,
  };
}
