// Opens the agent's own interface in the session's terminal, where it goes on with the session's conversation.
import { z } from 'zod';
import type { CliTerminalOptions, OperationName } from '@/bridge/operations';
import { createLogger } from '@/main/core/logging';
import { provideSystemPrompt } from '@/main/orchestration/systemPrompt';
import {
  HARNESS_NO_UPDATE_CHECK_ENV,
  isSupported,
  resolveExtension,
} from '@/main/sessionProvider/process/harnessLaunch';
import { resolveCliSessionPath } from '@/main/sessions/harnessLog';
import { LIFECYCLE_EXTENSION, LIFECYCLE_SESSION_VARIABLE } from '@/shared/acp/agentLifecycle';
import { MULTI_MODEL_ID } from '@/shared/constants/models';
import { permissionModeSchema, type Session } from '@/shared/types/session';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { cliPtyKey } from '@/shared/utils/ptyKeys';
import { isInTerminal } from '@/shared/utils/sessions';
import { registerHandler, validate } from './registerHandler';
import type { IpcServices } from './services';
import { resolveLocalTerminalCwd, resolveSendCwd, type WorkspaceServices } from './sessionWorkspace';

type CliTerminalServices = WorkspaceServices &
  Pick<
    IpcServices,
    'acpHandler' | 'channels' | 'configManager' | 'ptyManager' | 'sessionManager' | 'sessionStore' | 'terminalSessions'
  >;

/** Linux starts no program with a longer argument. */
const MAX_PROMPT_BYTES = 128 * 1024 - 2;

/**
 * An agent that tells nothing of its conversation may have got to its prompt after this time. Neither its output nor
 * the way it ends says so: one that was never signed in and one that was at work for hours are stopped alike.
 */
const PROMPT_KEPT_MS = 10_000;

const log = createLogger('cliTerminal');

const cells = z.number().int().positive();
const createCliSchema = z.object({
  sessionId: z.string().min(1),
  cols: cells,
  rows: cells,
  model: z.string().optional(),
  permissionMode: permissionModeSchema.optional(),
});

export function registerCliTerminalHandlers(services: CliTerminalServices): OperationName[] {
  const { channels, configManager, sessionStore, terminalSessions } = services;
  /** By session, for the agent that was started last. */
  const promptTimers = new Map<string, NodeJS.Timeout>();
  return [
    registerHandler(channels, 'ptyCreateCli', async (payload) => {
      const { sessionId, cols, rows, ...beginning } = validate('ptyCreateCli', createCliSchema, payload);
      const { cwd, ...conversation } = await takeConversation(services, sessionId);
      const file = configManager.executablePath;
      const args = await getCliArgs(file, { ...beginning, ...conversation });
      // Getting ready can take minutes, in which the user may have gone back to the chat or deleted the session.
      const meta = sessionStore.findMetaSync(sessionId);
      if (!meta || !isInTerminal(meta)) throw new Error('The session does not run in the terminal any more.');
      await terminalSessions.open(cliPtyKey(sessionId), {
        kind: 'local',
        command: { file, args },
        cwd,
        cols,
        rows,
        env: { [LIFECYCLE_SESSION_VARIABLE]: sessionId, ...HARNESS_NO_UPDATE_CHECK_ENV },
      });
      clearTimeout(promptTimers.get(sessionId));
      if (conversation.prompt)
        promptTimers.set(sessionId, setTimeout(() => markPromptTaken(services, sessionId), PROMPT_KEPT_MS).unref());
    }),
  ];
}

/**
 * An agent that tells nothing of its conversation would begin with the prompt each time that it is started. The chat
 * still has it for the composer while it knows of no other words.
 */
function markPromptTaken({ ptyManager, sessionStore }: CliTerminalServices, sessionId: string): void {
  if (!ptyManager.has(cliPtyKey(sessionId)) || sessionStore.findMetaSync(sessionId)?.acpSessionId) return;
  void sessionStore
    .update(sessionId, { lastUserPromptAt: new Date().toISOString() })
    .catch((error: unknown) => log.warn({ sessionId }, 'The terminal may begin with its prompt again', error));
}

interface Conversation {
  acpSessionId?: string;
  /** The prompt that the session was made with, while nothing has been said in it. */
  prompt?: string;
  systemPrompt?: string;
}

/** Out of the hands of the application's own agent, if that still has it: two agents would write one log. */
async function takeConversation(
  services: CliTerminalServices,
  sessionId: string,
): Promise<Conversation & { cwd: string }> {
  const { acpHandler, sessionManager } = services;
  const live = acpHandler.getLocalSessionState(sessionId);
  if (live) await acpHandler.closeSession(sessionId, live.acpSessionId);
  const session = await sessionManager.getSession(await sessionManager.resolveFileId(sessionId));
  const cwd = live?.cwd || (await terminalCwd(services, session));
  const acpSessionId = live?.acpSessionId ?? session?.acpSessionId;
  if (acpSessionId && (await hasBegun(session, cwd, acpSessionId))) return { acpSessionId, cwd };
  const prompt = session?.lastUserPromptAt ? undefined : imageReferenceWireText(session?.firstPrompt ?? '');
  const systemPrompt = session ? await provideSystemPrompt(services.host.paths.artifactsDir(), session) : '';
  return { systemPrompt, prompt, cwd };
}

/** The agent names a conversation before it has a log, and cannot go on with one that never got that far. */
const hasBegun = async (session: Session | null, cwd: string, acpSessionId: string): Promise<boolean> =>
  session?.messages.some(({ role }) => role === 'assistant') ||
  (await resolveCliSessionPath(cwd, acpSessionId)) !== null;

/** The user may open a session whose folder is still being made. */
async function terminalCwd(services: CliTerminalServices, session: Session | null): Promise<string> {
  if (!session || session.cwd || !session.projectId || session.environment.kind !== 'local')
    return resolveLocalTerminalCwd(services, session);
  return resolveSendCwd(services, session);
}

type Beginning = Pick<CliTerminalOptions, 'model' | 'permissionMode'>;

/** A conversation that goes on keeps its own settings. */
export async function getCliArgs(
  executablePath: string,
  { acpSessionId, systemPrompt, prompt, model, permissionMode }: Beginning & Conversation,
): Promise<string[]> {
  const extension = ['--extension', resolveExtension(LIFECYCLE_EXTENSION)];
  if (acpSessionId) return [`--resume=${acpSessionId}`, ...extension];
  if (prompt && Buffer.byteLength(prompt) > MAX_PROMPT_BYTES) {
    throw new Error('The prompt is too long for the terminal. Choose "Switch to UI" to send it from there.');
  }
  const takesModel = model && (model !== MULTI_MODEL_ID || (await isSupported(executablePath, 'multi-model-flag')));
  return [
    // The agent would read a dash at its beginning as an option.
    ...(prompt ? [prompt.startsWith('-') ? ` ${prompt}` : prompt] : []),
    ...(takesModel ? ['--model', model] : []),
    ...(permissionMode && permissionMode !== 'default' ? [`--${permissionMode}`] : []),
    ...(systemPrompt ? ['--append-system-prompt', systemPrompt] : []),
    ...extension,
  ];
}
