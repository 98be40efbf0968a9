// What the user can select for a session and has selected: models, permission modes and slash commands. Also the
// agent's optional capabilities, and whether the configuration and the agent are in order. None of this survives a
// reload.
import { create } from 'zustand';
import type { MainEventOf } from '@/bridge/events';
import {
  isCompactAbortSupported,
  isCompactSupported,
  isModelThinkingSupported,
  isSteeringSupported,
} from '@/shared/acp/capabilities';
import type { AvailableCommand, ModelInfo, PermissionModeInfo } from '@/shared/types/capabilities';
import type { SessionConfig } from '@/shared/types/message';
import type { LoadMessagesContext, PermissionMode } from '@/shared/types/session';
import { commandsOfSkills, isHiddenSkillCommand, replaceSkillCommands } from '@/shared/utils/skillCommands';
import { computeEffectiveModels, computeEffectivePermissionModes, type EffectiveModels } from './modelLists';
import { changesOf, withEntry, withoutKeys } from './storeUpdates';

export interface ModelTurnPair {
  modelId: string;
  /** Null for a model without a choice of thinking levels. */
  thinkingLevel: string | null;
}

/** Lets the picker show the new choice while the running turn still uses the previous one. */
export interface ModelTurnRecord {
  currentPair: ModelTurnPair;
  selectedPair: ModelTurnPair;
  /** Sent with a prompt whose turn hasn't started yet. */
  submittedPair?: ModelTurnPair;
}

export interface CapabilitiesState extends EffectiveModels {
  permissionModes: PermissionModeInfo[];
  hasReceived: boolean;
}

export interface SessionCapabilities {
  models?: EffectiveModels;
  permissionModes?: PermissionModeInfo[];
  modelThinkingSupported: boolean;
}

export interface ReceivedCommands {
  commands: AvailableCommand[];
  hasReceived: true;
}

export type ConfigStatus = Omit<MainEventOf<'configStatus'>, 'type'>;
export type CliStatus = Omit<MainEventOf<'cliStatus'>, 'type'>;

export const INITIAL_CAPABILITIES_STATE: CapabilitiesState = {
  codeModels: [],
  chatModels: [],
  permissionModes: [],
  hasReceived: false,
};
export const INITIAL_CONFIG_STATUS: ConfigStatus = { configValid: true, resolvedCliPath: '' };
export const INITIAL_CLI_STATUS: CliStatus = { state: 'starting' };

interface SessionConfigValues {
  capabilitiesState: CapabilitiesState;
  modelBySession: Record<string, string>;
  modelTurnBySession: Record<string, ModelTurnRecord>;
  capabilitiesBySession: Record<string, SessionCapabilities>;
  permissionModeBySession: Record<string, PermissionMode>;
  configStatus: ConfigStatus;
  cliStatus: CliStatus;
  steeringSupported: boolean;
  modelThinkingSupported: boolean;
  compactSupported: boolean;
  compactAbortSupported: boolean;
  availableCommandsBySession: Record<string, ReceivedCommands>;
  availableCommandsByCwd: Record<string, ReceivedCommands>;
  /** The commands for the skills in the agent's skills folder, as last reported. */
  skillCommands: AvailableCommand[];
}

export type SessionConfigEvent = MainEventOf<
  | 'modelChanged'
  | 'permissionModeChanged'
  | 'globalCapabilities'
  | 'sessionCapabilities'
  | 'streamStart'
  | 'configStatus'
  | 'cliStatus'
  | 'sessionAvailableCommands'
  | 'cwdAvailableCommands'
  | 'availableCommandsInvalidated'
  | 'skillsChanged'
>;

export interface SessionConfigState extends SessionConfigValues {
  previewModelTurnPair(sessionId: string, currentPair: ModelTurnPair, selectedPair: ModelTurnPair): void;
  noteModelTurnSubmitted(sessionId: string, pair: ModelTurnPair): void;
  /** Call this if the prompt that carried the pair never started a turn. */
  discardModelTurnSubmission(sessionId: string, pair: ModelTurnPair): void;
  applyAgentCapabilities(capabilities: Record<string, unknown> | null | undefined): void;
  applyEvent(event: SessionConfigEvent): void;
  /** Loads the values from a session's record. `preserveExisting` keeps what was already chosen on screen. */
  hydrateSession(
    sessionId: string,
    context: Partial<Pick<LoadMessagesContext, 'modelId' | 'permissionMode'>>,
    options?: { preserveExisting?: boolean },
  ): void;
  setSessionModel(sessionId: string, modelId: string): void;
  setSessionPermissionMode(sessionId: string, mode: PermissionMode): void;
}

export const INITIAL_SESSION_CONFIG_STORE_STATE: SessionConfigValues = {
  capabilitiesState: INITIAL_CAPABILITIES_STATE,
  modelBySession: {},
  modelTurnBySession: {},
  capabilitiesBySession: {},
  permissionModeBySession: {},
  configStatus: INITIAL_CONFIG_STATUS,
  cliStatus: INITIAL_CLI_STATUS,
  steeringSupported: false,
  modelThinkingSupported: false,
  compactSupported: false,
  compactAbortSupported: false,
  availableCommandsBySession: {},
  availableCommandsByCwd: {},
  skillCommands: [],
};

export const sameModelTurnPair = (a: ModelTurnPair, b: ModelTurnPair): boolean =>
  a.modelId === b.modelId && a.thinkingLevel === b.thinkingLevel;

const received = (commands: AvailableCommand[]): ReceivedCommands => ({
  commands: commands.filter(({ name }) => !isHiddenSkillCommand(name)),
  hasReceived: true,
});

const modelIds = (models: ModelInfo[] = []): string[] => models.map(({ modelId }) => modelId);
const modeIds = (modes: PermissionModeInfo[] = []): string[] => modes.map(({ id }) => id);

/** Drops selections that are offered neither to all sessions nor to the session itself. */
function pruneSelections<T extends string>(
  selected: Record<string, T>,
  offered: string[],
  offeredTo: (sessionId: string) => string[],
): Record<string, T> {
  if (offered.length === 0) return selected;
  const all = new Set(offered);
  const kept = Object.entries(selected).filter(([id, value]) => all.has(value) || offeredTo(id).includes(value));
  return kept.length === Object.keys(selected).length ? selected : Object.fromEntries(kept);
}

function globalCapabilitiesUpdate(
  state: SessionConfigState,
  { models, permissionModes }: MainEventOf<'globalCapabilities'>,
): Partial<SessionConfigValues> {
  const { capabilitiesState, capabilitiesBySession } = state;
  return {
    capabilitiesState: {
      ...capabilitiesState,
      ...(models && computeEffectiveModels(models)),
      ...(permissionModes && { permissionModes: computeEffectivePermissionModes(permissionModes) }),
      hasReceived: true,
    },
    modelBySession: pruneSelections(state.modelBySession, modelIds(models), (id) =>
      modelIds(capabilitiesBySession[id]?.models?.codeModels),
    ),
    permissionModeBySession: pruneSelections(state.permissionModeBySession, modeIds(permissionModes), (id) =>
      modeIds(capabilitiesBySession[id]?.permissionModes),
    ),
  };
}

/** Drops the session's selection if the session's own list isn't empty and doesn't contain it. */
const pruneSelection = <T extends string>(selected: Record<string, T>, sessionId: string, offered: string[]) =>
  offered.length > 0 && !offered.includes(selected[sessionId] ?? '') ? withoutKeys(selected, [sessionId]) : selected;

function sessionCapabilitiesUpdate(
  state: SessionConfigState,
  { sessionId, models, permissionModes, modelThinkingSupported }: MainEventOf<'sessionCapabilities'>,
): Partial<SessionConfigValues> {
  if (!models && !permissionModes && modelThinkingSupported === undefined) return state;
  return {
    modelBySession: pruneSelection(state.modelBySession, sessionId, modelIds(models)),
    permissionModeBySession: pruneSelection(state.permissionModeBySession, sessionId, modeIds(permissionModes)),
    capabilitiesBySession: {
      ...state.capabilitiesBySession,
      [sessionId]: {
        ...state.capabilitiesBySession[sessionId],
        ...(models && { models: computeEffectiveModels(models) }),
        ...(permissionModes && { permissionModes: computeEffectivePermissionModes(permissionModes) }),
        modelThinkingSupported: modelThinkingSupported === true,
      },
    },
  };
}

function acknowledgeModelTurn(state: SessionConfigState, sessionId: string): Partial<SessionConfigValues> {
  const record = state.modelTurnBySession[sessionId];
  if (!record?.submittedPair) return state;
  const { submittedPair, selectedPair } = record;
  return {
    modelTurnBySession: { ...state.modelTurnBySession, [sessionId]: { currentPair: submittedPair, selectedPair } },
  };
}

function skillsUpdate(
  { skillCommands: before, availableCommandsByCwd }: SessionConfigState,
  { skills }: MainEventOf<'skillsChanged'>,
): Partial<SessionConfigValues> {
  const skillCommands = commandsOfSkills(skills);
  const refreshed = Object.entries(availableCommandsByCwd).map(
    ([cwd, { commands }]) => [cwd, received(replaceSkillCommands(commands, before, skillCommands))] as const,
  );
  return { skillCommands, availableCommandsByCwd: Object.fromEntries(refreshed) };
}

/** Returns what an event changes, or the state itself if it changes nothing. */
function reduce(state: SessionConfigState, event: SessionConfigEvent): Partial<SessionConfigValues> {
  switch (event.type) {
    case 'modelChanged':
      return { modelBySession: withEntry(state.modelBySession, event.sessionId, event.modelId) };
    case 'permissionModeChanged':
      return {
        permissionModeBySession: withEntry(state.permissionModeBySession, event.sessionId, event.permissionMode),
      };
    case 'globalCapabilities':
      return globalCapabilitiesUpdate(state, event);
    case 'sessionCapabilities':
      return sessionCapabilitiesUpdate(state, event);
    case 'streamStart':
      return acknowledgeModelTurn(state, event.sessionId);
    case 'configStatus': {
      const { type: _type, resolvedCliPath = state.configStatus.resolvedCliPath, ...status } = event;
      return { configStatus: { ...status, ...(resolvedCliPath !== undefined && { resolvedCliPath }) } };
    }
    case 'cliStatus': {
      const { type: _type, ...cliStatus } = event;
      return { cliStatus };
    }
    case 'sessionAvailableCommands':
      return {
        availableCommandsBySession: {
          ...state.availableCommandsBySession,
          [event.sessionId]: received(event.commands),
        },
      };
    case 'cwdAvailableCommands':
      return { availableCommandsByCwd: { ...state.availableCommandsByCwd, [event.cwd]: received(event.commands) } };
    case 'availableCommandsInvalidated':
      return { availableCommandsByCwd: withoutKeys(state.availableCommandsByCwd, [event.cwd]) };
    case 'skillsChanged':
      return skillsUpdate(state, event);
  }
}

export const useSessionConfigStore = create<SessionConfigState>()((set, get) => ({
  ...INITIAL_SESSION_CONFIG_STORE_STATE,

  previewModelTurnPair: (sessionId, currentPair, selectedPair) =>
    set(({ modelTurnBySession }) => {
      const record = modelTurnBySession[sessionId];
      // The running turn may have begun before the agent reported its thinking level. Store the level now, because the
      // model's current level changes with the user's choice.
      const lacksLevel =
        record?.currentPair.modelId === currentPair.modelId && record.currentPair.thinkingLevel === null;
      const next = record && !lacksLevel ? { ...record, selectedPair } : { ...record, currentPair, selectedPair };
      return { modelTurnBySession: { ...modelTurnBySession, [sessionId]: next } };
    }),
  noteModelTurnSubmitted: (sessionId, pair) =>
    set(({ modelTurnBySession }) => ({
      modelTurnBySession: {
        ...modelTurnBySession,
        [sessionId]: {
          ...(modelTurnBySession[sessionId] ?? { currentPair: pair, selectedPair: pair }),
          submittedPair: pair,
        },
      },
    })),
  discardModelTurnSubmission: (sessionId, pair) =>
    set((state) => {
      const record = state.modelTurnBySession[sessionId];
      if (!record?.submittedPair || !sameModelTurnPair(record.submittedPair, pair)) return state;
      const { submittedPair: _discarded, ...kept } = record;
      return { modelTurnBySession: { ...state.modelTurnBySession, [sessionId]: kept } };
    }),
  applyAgentCapabilities: (capabilities) =>
    set({
      steeringSupported: isSteeringSupported(capabilities),
      modelThinkingSupported: isModelThinkingSupported(capabilities),
      compactSupported: isCompactSupported(capabilities),
      compactAbortSupported: isCompactAbortSupported(capabilities),
    }),
  applyEvent: (event) => set((state) => changesOf(state, reduce(state, event))),
  hydrateSession: (sessionId, { modelId, permissionMode }, { preserveExisting = false } = {}) =>
    set((state) => {
      const hydrated = <T>(map: Record<string, T>, value: T | undefined) =>
        value === undefined || (preserveExisting && map[sessionId] !== undefined)
          ? map
          : withEntry(map, sessionId, value);
      return changesOf(state, {
        modelBySession: hydrated(state.modelBySession, modelId),
        permissionModeBySession: hydrated(state.permissionModeBySession, permissionMode),
      });
    }),
  setSessionModel: (sessionId, modelId) => get().applyEvent({ type: 'modelChanged', sessionId, modelId }),
  setSessionPermissionMode: (sessionId, permissionMode) =>
    get().applyEvent({ type: 'permissionModeChanged', sessionId, permissionMode }),
}));

/** Returns the user's latest choices for the session, or `defaults` where there are none. */
export function selectedSettings(sessionId: string, defaults: SessionConfig): SessionConfig {
  const { modelBySession, permissionModeBySession } = useSessionConfigStore.getState();
  return {
    modelId: modelBySession[sessionId] ?? defaults.modelId,
    permissionMode: permissionModeBySession[sessionId] ?? defaults.permissionMode,
  };
}

type SessionId = string | null | undefined;

const capabilitiesOf = (state: SessionConfigState, sessionId: SessionId): SessionCapabilities | undefined =>
  sessionId ? state.capabilitiesBySession[sessionId] : undefined;

export const selectSessionModels = (state: SessionConfigState, sessionId: SessionId): EffectiveModels | undefined =>
  capabilitiesOf(state, sessionId)?.models;
export const selectSessionPermissionModes = (
  state: SessionConfigState,
  sessionId: SessionId,
): PermissionModeInfo[] | undefined => capabilitiesOf(state, sessionId)?.permissionModes;
export const selectEffectiveModels = (state: SessionConfigState, sessionId: SessionId): EffectiveModels =>
  selectSessionModels(state, sessionId) ?? state.capabilitiesState;
export const selectEffectivePermissionModes = (state: SessionConfigState, sessionId: SessionId): PermissionModeInfo[] =>
  selectSessionPermissionModes(state, sessionId) ?? state.capabilitiesState.permissionModes;
export const selectModelsLoaded = (state: SessionConfigState, sessionId: SessionId): boolean =>
  selectSessionModels(state, sessionId) !== undefined || state.capabilitiesState.hasReceived;
export const selectPermissionModesLoaded = (state: SessionConfigState, sessionId: SessionId): boolean =>
  selectSessionPermissionModes(state, sessionId) !== undefined || state.capabilitiesState.hasReceived;
export const selectModelThinkingSupported = (state: SessionConfigState, sessionId: SessionId): boolean =>
  sessionId ? (capabilitiesOf(state, sessionId)?.modelThinkingSupported ?? false) : state.modelThinkingSupported;
