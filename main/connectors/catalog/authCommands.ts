// The commands that sign a connector in and out, and check whether it is signed in.
import { resolveNodeExecutable } from '@/main/sessionProvider/process/harnessLaunch';
import { IS_PACKAGED } from '@/shared/constants/build';
import { ATLASSIAN_RUNTIME, installedEntryPath } from '../runtimes/connectorRuntimes';
import {
  assertDeletableConnectorDataDir,
  atlassianDataDir,
  atlassianEnv,
  GOOGLE_DATA_DIR_ENV,
  googleDataDir,
} from './dataDirs';
import { ATLASSIAN_TOKEN_STORE_CHECK_SCRIPT, CONNECTOR_DATA_DIR_FORGET_SCRIPT } from './dataDirScripts';
import { ATLASSIAN_MCP_URL } from './endpoints';
import { googleServerPath, slackWrapperPath } from './programs';

export interface AuthCommand {
  command: string;
  args: string[];
  /** Added to the application's own environment. */
  env?: Record<string, string>;
}

type WrapperVerb = 'login' | 'verify' | 'logout';

// In tests, this script replaces the commands, except those that delete a folder. Packaged builds ignore it.
const testScript = (!IS_PACKAGED && process.env.VEXEL_TEST_CONNECTOR_AUTH_COMMAND) || undefined;
const testControl = process.env.VEXEL_TEST_CONNECTOR_AUTH_CONTROL;

function testCommand(verb?: string): AuthCommand | undefined {
  if (!testScript) return undefined;
  return {
    command: resolveNodeExecutable().command,
    args: [testScript, ...(verb && verb !== 'login' ? [verb] : [])],
    env: testControl === undefined ? {} : { VEXEL_TEST_CONNECTOR_AUTH_CONTROL: testControl },
  };
}

function scriptCommand(args: string[], env: Record<string, string> = {}): AuthCommand {
  const runtime = resolveNodeExecutable();
  return { command: runtime.command, args, env: { ...env, ...runtime.env } };
}

export const atlassianAuthCommand = (): AuthCommand =>
  testCommand() ??
  scriptCommand([installedEntryPath(ATLASSIAN_RUNTIME, 'dist/client.js'), ATLASSIAN_MCP_URL], atlassianEnv());

export const atlassianCheckCommand = (): AuthCommand =>
  testCommand('verify') ?? scriptCommand(['-e', ATLASSIAN_TOKEN_STORE_CHECK_SCRIPT, atlassianDataDir()]);

export const atlassianForgetCommand = (): AuthCommand => forgetDataDirCommand(atlassianDataDir());

const slackWrapperCommand = (verb: WrapperVerb): AuthCommand =>
  testCommand(verb) ?? scriptCommand([slackWrapperPath(), verb], { SLACK_WRAPPER_VERBOSE: '1' });

export const slackAuthCommand = () => slackWrapperCommand('login');
export const slackCheckCommand = () => slackWrapperCommand('verify');
export const slackForgetCommand = () => slackWrapperCommand('logout');

const googleWrapperCommand = (id: string, verb: WrapperVerb): AuthCommand =>
  testCommand(verb) ?? scriptCommand([googleServerPath(), verb], { [GOOGLE_DATA_DIR_ENV]: googleDataDir(id) });

export const googleAuthCommand = (id: string) => googleWrapperCommand(id, 'login');
export const googleCheckCommand = (id: string) => googleWrapperCommand(id, 'verify');

export function googleForgetCommand(id: string): AuthCommand {
  const named = process.env[GOOGLE_DATA_DIR_ENV];
  if (named) assertDeletableConnectorDataDir(named);
  return forgetDataDirCommand(googleDataDir(id));
}

function forgetDataDirCommand(dir: string): AuthCommand {
  assertDeletableConnectorDataDir(dir);
  return scriptCommand(['-e', CONNECTOR_DATA_DIR_FORGET_SCRIPT, dir]);
}

/** Makes the agent delete its own sign-in to a server. */
export const harnessForgetGrantCommand = (serverId: string, harnessBinary: string): AuthCommand =>
  testCommand('forget-grant') ?? { command: harnessBinary, args: ['mcp', 'forget-grant', serverId, '--json'] };
