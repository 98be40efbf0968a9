// What a session's next turn runs with: its model, thinking level and permission mode, and the user's changes of them.
import type { ModelInfo } from '@/shared/types/capabilities';
import type { PermissionMode, SessionScope } from '@/shared/types/session';
import type { ModeDefaults } from '@/ui/foundation/configDefaults';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { hasThinkingChoice } from '@/ui/foundation/stores/modelLists';
import {
  sameModelTurnPair,
  selectEffectiveModels,
  selectModelThinkingSupported,
  useSessionConfigStore,
  type ModelTurnPair,
  type SessionConfigState,
} from '@/ui/foundation/stores/sessionConfigStore';
import { showToast } from '@/ui/foundation/toast';
import { queueModelSync } from './modelSync';

export interface SessionTarget {
  sessionId: string;
  scope: SessionScope;
  /** For what was never chosen in the session. */
  defaults: ModeDefaults;
}

export interface NextTurn extends ModelTurnPair {
  permissionMode: PermissionMode;
  /** The running turn still uses another model or level. */
  isPending: boolean;
}

/** A level only where there are several to choose from. */
export function resolveModelTurnPair(
  models: readonly ModelInfo[],
  modelId: string,
  thinkingSupported: boolean,
): ModelTurnPair {
  const model = models.find((offered) => offered.modelId === modelId);
  const isChoice = thinkingSupported && model !== undefined && hasThinkingChoice(model);
  return { modelId, thinkingLevel: (isChoice && model.thinking?.currentValue) || null };
}

function pairOf(state: SessionConfigState, { sessionId, scope }: SessionTarget, modelId: string): ModelTurnPair {
  const { chatModels, codeModels } = selectEffectiveModels(state, sessionId);
  const models = scope === 'chat' ? chatModels : codeModels;
  return resolveModelTurnPair(models, modelId, selectModelThinkingSupported(state, sessionId));
}

export function selectNextTurn(state: SessionConfigState, target: SessionTarget): NextTurn {
  const { sessionId, defaults } = target;
  const modelId = state.modelBySession[sessionId] ?? defaults.model;
  const permissionMode = state.permissionModeBySession[sessionId] ?? defaults.permissionMode;
  const record = state.modelTurnBySession[sessionId];
  // The model may have changed since by another hand, a queued prompt's or the agent's; then that one holds.
  if (record?.selectedPair.modelId !== modelId)
    return { ...pairOf(state, target, modelId), permissionMode, isPending: false };
  // A turn may have begun before the agent told of any levels; it runs with the one in force.
  const withLevel = (pair: ModelTurnPair) => (pair.thinkingLevel === null ? pairOf(state, target, pair.modelId) : pair);
  const selected = withLevel(record.selectedPair);
  return { ...selected, permissionMode, isPending: !sameModelTurnPair(selected, withLevel(record.currentPair)) };
}

const currentPair = (target: SessionTarget): ModelTurnPair => {
  const { modelId, thinkingLevel } = selectNextTurn(useSessionConfigStore.getState(), target);
  return { modelId, thinkingLevel };
};

export function changeModel(target: SessionTarget, modelId: string): void {
  const { sessionId } = target;
  const config = useSessionConfigStore.getState();
  config.previewModelTurnPair(sessionId, currentPair(target), pairOf(config, target, modelId));
  config.setSessionModel(sessionId, modelId);
  queueModelSync(sessionId, () => ipc.setModel(modelId, sessionId));
}

export function changeThinkingLevel(target: SessionTarget, modelId: string, thinkingLevel: string): void {
  const { sessionId } = target;
  useSessionConfigStore.getState().previewModelTurnPair(sessionId, currentPair(target), { modelId, thinkingLevel });
  queueModelSync(sessionId, () => ipc.setModelThinking(modelId, thinkingLevel, sessionId));
}

/** Reaches a running turn too, so it waits for nothing. */
export function changePermissionMode({ sessionId }: SessionTarget, mode: PermissionMode): void {
  useSessionConfigStore.getState().setSessionPermissionMode(sessionId, mode);
  ipc.setPermissionMode(mode, sessionId).catch((error: unknown) => showToast('error', errorMessage(error)));
}
