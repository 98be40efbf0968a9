// Compacting a session's context on request: what the context gauge offers, how a compaction starts and aborts, and how
// it ended.
import { useEffect, useMemo, useState } from 'react';
import { useShallow } from 'zustand/shallow';
import { COMPACT_COMMAND_TOKEN } from '@/ui/composer/clientCommands';
import type { CompactionControl, ContextCompaction } from '@/ui/composer/ContextGauge';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { isTurnLive } from '@/ui/foundation/session/sessionRecord';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { COMPACTION_FAILED } from '@/ui/foundation/session/turnProblems';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';

const SETTLED_MS = 340;

interface CompactionFacts {
  compactSupported: boolean;
  compactAbortSupported: boolean;
  compactionInFlight: boolean;
  compactPending: boolean;
  isStreaming: boolean;
  hasUsage: boolean;
}

function resolveCompactionControl(facts: CompactionFacts): CompactionControl {
  if (!facts.compactSupported) return { kind: 'hidden' };
  if (facts.compactionInFlight) return { kind: facts.compactAbortSupported ? 'abort' : 'hidden' };
  if (facts.compactPending) return { kind: 'compacting' };
  return { kind: 'compact', disabled: facts.isStreaming || !facts.hasUsage };
}

/**
 * Returns the command and its instructions to the composer, but only if that is empty. Otherwise the command would
 * treat the text that follows it as instructions.
 */
function returnInstructions(store: ModeSessionStore, sessionId: string, instructions: string | undefined): void {
  const { sessions, setDraft } = store.getState();
  if (instructions && sessions[sessionId]?.draft.trim() === '')
    setDraft(sessionId, `${COMPACT_COMMAND_TOKEN} ${instructions}`);
}

/** Resolves when the compaction has ended, after the agent's events for its start and end. Never rejects. */
async function compact(store: ModeSessionStore, sessionId: string, instructions?: string): Promise<void> {
  const { setPendingCompaction, setCompactionFailure } = store.getState();
  const shownError = () => store.getState().sessions[sessionId]?.error;
  const errorBefore = shownError();
  setPendingCompaction(sessionId, true);
  try {
    const { status, errorMessage: reason } = await ipc.compactSession(sessionId, instructions || undefined);
    if (status !== 'failed') return;
    returnInstructions(store, sessionId, instructions);
    // The agent's event for the end of the compaction may already have shown an error with more details than this
    // reply.
    const wasTold = shownError() !== errorBefore && shownError()?.kind === COMPACTION_FAILED;
    if (reason || !wasTold) setCompactionFailure(sessionId, reason || 'Compaction failed');
  } catch (error) {
    returnInstructions(store, sessionId, instructions);
    setCompactionFailure(sessionId, errorMessage(error));
  } finally {
    setPendingCompaction(sessionId, false);
  }
}

function abort(store: ModeSessionStore, sessionId: string): void {
  const { markCompactionAbortRequested, setCompactionFailure } = store.getState();
  markCompactionAbortRequested(sessionId);
  ipc.abortCompaction(sessionId).catch((error: unknown) => setCompactionFailure(sessionId, errorMessage(error)));
}

/** True for a moment after a compaction has ended without an error. */
function useSettled(inFlight: boolean, hasFailed: boolean): boolean {
  const [seen, setSeen] = useState({ inFlight, settled: false });
  if (seen.inFlight !== inFlight) setSeen({ inFlight, settled: !inFlight && !hasFailed });
  useEffect(() => {
    if (!seen.settled) return undefined;
    const timer = setTimeout(() => setSeen({ inFlight: false, settled: false }), SETTLED_MS);
    return () => clearTimeout(timer);
  }, [seen]);
  return seen.settled && !hasFailed;
}

/** Returns the same object until something in it changes. */
export function useCompactionControl(sessionId: string): ContextCompaction {
  const store = useSessionStoreRef();
  const support = useSessionConfigStore(
    useShallow(({ compactSupported, compactAbortSupported }) => ({ compactSupported, compactAbortSupported })),
  );
  const state = useSessionStore(
    useShallow(({ sessions: { [sessionId]: session } }) => ({
      compactionInFlight: session?.turnActivity?.compaction !== undefined,
      compactPending: session?.pendingCompaction !== undefined,
      isStreaming: session !== undefined && isTurnLive(session),
      hasUsage: session?.usage !== undefined,
      hasFailed: session?.error?.kind === COMPACTION_FAILED,
    })),
  );
  const inFlight = state.compactionInFlight || state.compactPending;
  const settled = useSettled(inFlight, state.hasFailed);
  return useMemo(
    () => ({
      control: resolveCompactionControl({ ...support, ...state }),
      inFlight,
      settled,
      onCompact: (instructions) => void compact(store, sessionId, instructions),
      onAbort: () => abort(store, sessionId),
    }),
    [store, sessionId, support, state, inFlight, settled],
  );
}
