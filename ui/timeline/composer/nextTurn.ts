// The settings of a session's next turn (model, thinking level and permission mode), and how the user changes them.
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
  /** For settings that were never changed in the session. */
  defaults: ModeDefaults;
}

export interface NextTurn extends ModelTurnPair {
  permissionMode: PermissionMode;
  /** Whether the running turn still uses another model or level. */
  isPending: boolean;
}

/** `thinkingLevel` is null unless the model offers a choice of levels. */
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
  // The agent may have changed the model since the user selected one. In that case the new model applies.
  if (record?.selectedPair.modelId !== modelId)
    return { ...pairOf(state, target, modelId), permissionMode, isPending: false };
  // A turn may have started before the agent reported any levels. Such a turn uses the model's current level.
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

/** This also applies to the running turn, so it doesn't wait for other changes. */
export function changePermissionMode({ sessionId }: SessionTarget, mode: PermissionMode): void {
  useSessionConfigStore.getState().setSessionPermissionMode(sessionId, mode);
  ipc.setPermissionMode(mode, sessionId).catch((error: unknown) => showToast('error', errorMessage(error)));
}
