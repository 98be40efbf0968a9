// Opens the agent's own interface in the session's terminal, where it continues the session's conversation.
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { CliTerminalOptions } from '@/bridge/operations';
import { createLogger } from '@/main/core/logging';
import { provideSystemPrompt } from '@/main/orchestration/systemPrompt';
import {
  HARNESS_NO_UPDATE_CHECK_ENV,
  isSupported,
  resolveExtension,
} from '@/main/sessionProvider/process/harnessLaunch';
import { appendPermissionMode, hasBegun } from '@/main/sessions/harnessLog';
import { readCliSessionMessagesAsync } from '@/main/sessions/transcriptReaders';
import { LIFECYCLE_EXTENSION, LIFECYCLE_SESSION_VARIABLE } from '@/shared/acp/agentLifecycle';
import { MULTI_MODEL_ID } from '@/shared/constants/models';
import { type PermissionMode, permissionModeSchema, type Session } from '@/shared/types/session';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { cliPtyKey } from '@/shared/utils/ptyKeys';
import { isInTerminal } from '@/shared/utils/sessions';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';
import { resolveLocalTerminalCwd, resolveSendCwd } from './sessionWorkspace';

/** Linux doesn't start programs with a longer argument. */
const MAX_PROMPT_BYTES = 128 * 1024 - 2;

/**
 * An agent that reports nothing about its conversation is assumed to have received its prompt after this time. Neither
 * its output nor its exit shows whether it has: the user stops an agent that asks for a sign-in in the same way as one
 * that has worked for hours.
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

export function cliTerminalHandlers(services: IpcServices): Handlers {
  const { configManager, sessionStore, terminalSessions } = services;
  /** Keyed by session id. Each timer belongs to the agent that was started last in that session. */
  const promptTimers = new Map<string, NodeJS.Timeout>();
  return {
    ptyCreateCli: on(createCliSchema, async ({ sessionId, cols, rows, ...beginning }) => {
      const { cwd, ...conversation } = await takeConversation(services, sessionId);
      const file = configManager.executablePath;
      const args = await getCliArgs(file, { ...beginning, ...conversation });
      // The preparation can take minutes, and the user may have returned to the chat or deleted the session in that
      // time.
      const meta = sessionStore.findMetaSync(sessionId);
      if (!meta || !isInTerminal(meta)) throw new Error('This session no longer runs in the terminal.');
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
  };
}

/**
 * Marks the prompt as sent if the agent is still running but hasn't reported a conversation. Otherwise, such an agent
 * would receive the prompt again on every start. The chat still offers the prompt in its composer while the
 * conversation is empty.
 */
function markPromptTaken({ ptyManager, sessionStore }: IpcServices, sessionId: string): void {
  if (!ptyManager.has(cliPtyKey(sessionId)) || sessionStore.findMetaSync(sessionId)?.acpSessionId) return;
  void sessionStore
    .update(sessionId, { lastUserPromptAt: new Date().toISOString() })
    .catch((error: unknown) => log.warn({ sessionId }, 'The terminal may begin with its prompt again', error));
}

/**
 * Returns the first prompt to the composer if the user has returned to the chat and the conversation is empty. An agent may
 * have received the prompt, but the chat can't continue a conversation that the agent hasn't reported.
 */
export async function returnFirstPrompt(
  { sessionStore, sessionSwitch }: IpcServices,
  sessionId: string,
): Promise<void> {
  const session = await sessionStore.get(sessionId);
  if (!session?.firstPrompt || session.messages.length > 0 || isInTerminal(session)) return;
  const { acpSessionId, cwd = '', firstPrompt: text } = session;
  if (acpSessionId && (await hasBegun(session, cwd, acpSessionId))) return;
  await sessionStore.update(sessionId, { firstPrompt: '' });
  sessionSwitch.returnPrompt({ id: randomUUID(), composer: sessionId, text, attachments: [] });
}

interface Conversation {
  acpSessionId?: string;
  /** The prompt with which the session was created, as long as the conversation is empty. */
  prompt?: string;
  systemPrompt?: string;
  /** The page only knows the mode that applied when it opened the terminal's view. */
  permissionMode?: PermissionMode;
}

/**
 * Prepares the session's conversation for the agent in the terminal. First closes it in the application's own agent,
 * because two agents would write to the same log.
 */
async function takeConversation(services: IpcServices, sessionId: string): Promise<Conversation & { cwd: string }> {
  const { acpHandler, sessionManager, sessionStore } = services;
  const live = acpHandler.getLocalSessionState(sessionId);
  if (live) await acpHandler.closeSession(sessionId, live.acpSessionId);
  const session = await sessionStore.get(await sessionManager.resolveFileId(sessionId));
  const cwd = live?.cwd || (await terminalCwd(services, session));
  const acpSessionId = live?.acpSessionId ?? session?.acpSessionId;
  if (acpSessionId && (await hasBegun(session, cwd, acpSessionId))) {
    if (session) {
      // The agent resumes in the mode that its log names. A choice that was made while the agent didn't have the session
      // open is missing there.
      const log = await readCliSessionMessagesAsync(cwd, acpSessionId);
      const { permissionMode } = (await sessionStore.adoptChoices(session.id, log)) ?? session;
      await appendPermissionMode(cwd, acpSessionId, permissionMode);
    }
    return { acpSessionId, cwd };
  }
  const prompt = session?.lastUserPromptAt ? undefined : imageReferenceWireText(session?.firstPrompt ?? '');
  const systemPrompt = session ? await provideSystemPrompt(services.host.paths.artifactsDir(), session) : '';
  return { systemPrompt, prompt, permissionMode: session?.permissionMode, cwd };
}

/**
 * Chooses the session's folder if it has none yet, because the user can open a session while its folder is still being
 * created.
 */
async function terminalCwd(services: IpcServices, session: Session | null): Promise<string> {
  if (!session || session.cwd || !session.projectId || session.environment.kind !== 'local')
    return resolveLocalTerminalCwd(services, session);
  return resolveSendCwd(services, session);
}

type Beginning = Pick<CliTerminalOptions, 'model' | 'permissionMode'>;

/** A resumed conversation keeps its own settings. */
export async function getCliArgs(
  executablePath: string,
  { acpSessionId, systemPrompt, prompt, model, permissionMode }: Beginning & Conversation,
): Promise<string[]> {
  const extension = ['--extension', resolveExtension(LIFECYCLE_EXTENSION)];
  if (acpSessionId) return [`--resume=${acpSessionId}`, ...extension];
  if (prompt && Buffer.byteLength(prompt) > MAX_PROMPT_BYTES) {
    throw new Error('The prompt is too long for the terminal. Choose "Switch to UI" and send it there.');
  }
  const takesModel = model && (model !== MULTI_MODEL_ID || (await isSupported(executablePath, 'multi-model-flag')));
  return [
    // The agent would treat a leading dash as the beginning of an option.
    ...(prompt ? [prompt.startsWith('-') ? ` ${prompt}` : prompt] : []),
    ...(takesModel ? ['--model', model] : []),
    ...(permissionMode && permissionMode !== 'default' ? [`--${permissionMode}`] : []),
    ...(systemPrompt ? ['--append-system-prompt', systemPrompt] : []),
    ...extension,
  ];
}
