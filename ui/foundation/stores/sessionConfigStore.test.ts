import { beforeEach, expect, it } from 'vitest';
import type { ModelInfo } from '@/shared/types/capabilities';
import {
  INITIAL_SESSION_CONFIG_STORE_STATE,
  selectEffectiveModels,
  selectModelThinkingSupported,
  useSessionConfigStore,
} from './sessionConfigStore';

const store = useSessionConfigStore;
const {
  applyEvent,
  setSessionModel,
  noteModelTurnSubmitted,
  discardModelTurnSubmission,
  previewModelTurnPair,
  hydrateSession,
} = store.getState();
const model = (modelId: string, name = modelId) => ({ modelId, name });
const namesFor = (sessionId?: string) =>
  selectEffectiveModels(store.getState(), sessionId).codeModels.map(({ name }) => name);

beforeEach(() => store.setState(INITIAL_SESSION_CONFIG_STORE_STATE));

it('offers the automatic router first in code and not at all in chats', () => {
  const auto: ModelInfo = {
    ...model('router', 'Auto (best model per task)'),
    thinking: { availability: 'routed', levels: [], virtual: 'auto' },
  };
  applyEvent({ type: 'globalCapabilities', models: [model('fast'), auto, model('deep')] });
  expect(namesFor()).toEqual(['Auto', 'fast', 'deep']);
  expect(store.getState().capabilitiesState.chatModels.map(({ name }) => name)).toEqual(['fast', 'deep']);
  // The agent's models could not be read, so the known ones stay.
  applyEvent({ type: 'globalCapabilities' });
  expect(namesFor()).toEqual(['Auto', 'fast', 'deep']);
});

it('drops choices that are no longer offered, except those that the session itself still offers', () => {
  for (const id of ['gone', 'own', 'kept']) setSessionModel(id, id === 'kept' ? 'fast' : 'old');
  applyEvent({ type: 'sessionCapabilities', sessionId: 'own', models: [model('old')], modelThinkingSupported: true });
  applyEvent({ type: 'globalCapabilities', models: [model('fast')] });
  expect(store.getState().modelBySession).toEqual({ own: 'old', kept: 'fast' });
  applyEvent({ type: 'sessionCapabilities', sessionId: 'own', permissionModes: [{ id: 'plan', name: 'Plan' }] });
  expect([namesFor('own'), selectModelThinkingSupported(store.getState(), 'own')]).toEqual([['old'], false]);
  applyEvent({ type: 'sessionCapabilities', sessionId: 'own', models: [] });
  expect([namesFor('own'), store.getState().modelBySession.own]).toEqual([[], 'old']);
});

it('tracks a model choice from the picker until its turn is running', () => {
  const [old, next] = [
    { modelId: 'a', thinkingLevel: null },
    { modelId: 'b', thinkingLevel: 'high' },
  ];
  previewModelTurnPair('s', old, next);
  noteModelTurnSubmitted('s', next);
  discardModelTurnSubmission('s', { ...next, thinkingLevel: 'low' });
  applyEvent({ type: 'streamStart', sessionId: 's' });
  expect(store.getState().modelTurnBySession.s).toEqual({ currentPair: next, selectedPair: next });
  noteModelTurnSubmitted('s', old);
  discardModelTurnSubmission('s', { ...old });
  applyEvent({ type: 'streamStart', sessionId: 's' });
  expect(store.getState().modelTurnBySession.s).toEqual({ currentPair: next, selectedPair: next });
});

it('prefers a choice made on screen to the record of a running session', () => {
  setSessionModel('s', 'chosen');
  hydrateSession('s', { modelId: 'stored', permissionMode: 'plan' }, { preserveExisting: true });
  expect([store.getState().modelBySession.s, store.getState().permissionModeBySession.s]).toEqual(['chosen', 'plan']);
  const before = store.getState();
  hydrateSession('s', { modelId: 'chosen' });
  expect(store.getState()).toBe(before);
});

it('remembers the agent’s path, and clears errors once they are resolved', () => {
  applyEvent({ type: 'configStatus', configValid: true, resolvedCliPath: '/bin/vexel' });
  applyEvent({ type: 'configStatus', configValid: false, configError: 'line 3' });
  expect(store.getState().configStatus).toEqual({
    configValid: false,
    configError: 'line 3',
    resolvedCliPath: '/bin/vexel',
  });
  applyEvent({ type: 'configStatus', configValid: true });
  expect(store.getState().configStatus).toEqual({ configValid: true, resolvedCliPath: '/bin/vexel' });
});

it('never offers the application’s own skills as commands', () => {
  const commands = ['skill:__vexel-tavrin__help', 'skill:__vexel-tavrin-connector__mail', 'skill:mine', 'compact'];
  applyEvent({
    type: 'cwdAvailableCommands',
    cwd: '/a',
    commands: commands.map((name) => ({ name, description: '' })),
  });
  expect(store.getState().availableCommandsByCwd['/a']?.commands.map(({ name }) => name)).toEqual([
    'skill:mine',
    'compact',
  ]);
});

it('offers the current skills, and keeps commands that the agent found elsewhere', () => {
  const skill = (name: string) => ({ dirName: name, name, description: '', updatedAt: 0, skillFilePath: '' });
  const offered = () => store.getState().availableCommandsByCwd['/a']?.commands.map(({ name }) => name);
  applyEvent({ type: 'skillsChanged', skills: [skill('old')] });
  expect(store.getState().availableCommandsByCwd).toEqual({});
  const commands = ['skill:old', 'skill:of-the-project', 'compact'].map((name) => ({ name, description: '' }));
  applyEvent({ type: 'cwdAvailableCommands', cwd: '/a', commands });
  applyEvent({ type: 'skillsChanged', skills: [skill('new'), skill('__vexel-tavrin__own')] });
  expect(offered()).toEqual(['compact', 'skill:new', 'skill:of-the-project']);
});
