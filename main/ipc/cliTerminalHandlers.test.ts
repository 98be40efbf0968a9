import { expect, it } from 'vitest';
import { resolveExtension } from '@/main/sessionProvider/process/harnessLaunch';
import { MULTI_MODEL_ID } from '@/shared/constants/models';
import { getCliArgs } from './cliTerminalHandlers';

const extension = ['--extension', resolveExtension('agent-lifecycle')];

it.each<[string, Parameters<typeof getCliArgs>[1], string[]]>([
  [
    'resumes a conversation with its own settings',
    { acpSessionId: 'a', prompt: 'Hi', model: 'm', systemPrompt: 'Be kind' },
    ['--resume=a'],
  ],
  ['begins without options', { permissionMode: 'default', systemPrompt: '' }, []],
  [
    'begins with all options',
    { prompt: '- fix this', model: 'm', permissionMode: 'plan', systemPrompt: 'Be kind' },
    [' - fix this', '--model', 'm', '--plan', '--append-system-prompt', 'Be kind'],
  ],
  // This program doesn't exist, so it supports nothing.
  ['leaves out a model that an older agent does not know', { model: MULTI_MODEL_ID }, []],
])('%s', async (_, conversation, args) => {
  expect(await getCliArgs('/nowhere/agent', conversation)).toEqual([...args, ...extension]);
});
