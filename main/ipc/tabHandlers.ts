// The session tabs: opening, closing, renaming and deleting them, and what the page shows when it switches to a mode.
import os from 'node:os';
import { z } from 'zod';
import type { Emit } from '@/bridge/events';
import type { OperationName } from '@/bridge/operations';
import { notStored } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { MessageSender } from '@/main/messageSender/messageSender';
import type { SessionManager } from '@/main/orchestration/sessionManager';
import type { SessionSwitchService } from '@/main/orchestration/sessionSwitch';
import type { TerminalAttention } from '@/main/orchestration/terminalStatus/terminalStatus';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import { appendCliSessionInfo } from '@/main/sessions/harnessLog';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { sessionScopeSchema } from '@/shared/types/session';
import { localCwd } from '@/shared/utils/sessions';
import type { Channels } from '@/shell/contract';
import { registerHandler, validate } from './registerHandler';
import {
  PAGE_STEPS,
  type PurgeServices,
  runPurgeSteps,
  STOP_STEPS,
  TERMINAL_STEPS,
  undeletedError,
  WORKTREE_STEPS,
} from './sessionPurge';

const log = createLogger('lifecycle');

export interface TabHandlerServices extends PurgeServices {
  channels: Channels;
  emit: Emit;
  acpHandler: PurgeServices['acpHandler'] & Pick<AcpHandler, 'getSessionState' | 'setSessionTitle'>;
  messageSender: MessageSender;
  sessionManager: SessionManager;
  sessionStore: Pick<SessionStore, 'get' | 'rename'>;
  sessionSwitch: SessionSwitchService;
  terminalAttention: TerminalAttention;
}

const text = z.string().min(1);
const sessionTargetSchema = z.object({ sessionId: text });
const renameSchema = z.object({ sessionId: text, title: text.trim() });
const openSessionSchema = z.object({ sessionId: text, draft: z.string().optional() });
const commandSchema = z.object({ command: text, args: z.string().optional() });
const tabStateSchema = z.object({ scope: sessionScopeSchema });
const earlierSchema = z.object({ earlierId: text });
const newChatSchema = z.object({ scope: sessionScopeSchema.default('chat') });

export function registerLifecycleHandlers(services: TabHandlerServices): OperationName[] {
  const { channels, sessionManager, sessionStore, sessionSwitch } = services;
  return [
    registerHandler(channels, 'closeTab', async (payload) => {
      const { sessionId } = validate('closeTab', sessionTargetSchema, payload);
      await sessionSwitch.leave(async () => {
        const closed = await sessionManager.closeTab(sessionId);
        await runPurgeSteps(TERMINAL_STEPS, services, { id: sessionId });
        return closed;
      });
    }),
    registerHandler(channels, 'deleteSessionTab', async (payload) => {
      const { sessionId } = validate('deleteSessionTab', sessionTargetSchema, payload);
      const id = await sessionManager.resolveFileId(sessionId);
      const session = (await sessionStore.get(id)) ?? { id, title: id };
      await runPurgeSteps(STOP_STEPS, services, session);
      await sessionSwitch.leave(async () => {
        const closed = await sessionManager.deleteSessionTab(id).catch((cause: unknown) => {
          throw undeletedError(session, cause);
        });
        await runPurgeSteps(PAGE_STEPS, services, session);
        return closed;
      });
      // Not queued, so that the other tabs don't have to wait for it.
      await runPurgeSteps(WORKTREE_STEPS, services, session);
    }),
    registerHandler(channels, 'renameSession', async (payload) => {
      const { sessionId, title } = validate('renameSession', renameSchema, payload);
      if (title !== '') await renameSession(services, sessionId, title);
    }),
  ];
}

/** The agent also stores the title in its log. While a session is open there, only the agent may write to that log. */
async function renameSession(services: TabHandlerServices, sessionId: string, title: string): Promise<void> {
  const { acpHandler, sessionManager, sessionStore } = services;
  const id = await sessionManager.resolveFileId(sessionId);
  if (acpHandler.getSessionState(id)) {
    await acpHandler.setSessionTitle(id, title);
  } else {
    const session = await sessionStore.get(id);
    if (!session) throw new Error(`renameSession: unknown session ${sessionId}`);
    const cwd = localCwd(session);
    if (session.acpSessionId && cwd) await appendCliSessionInfo(cwd, session.acpSessionId, title);
  }
  if (!(await sessionStore.rename(id, title))) {
    throw notStored('The new title');
  }
}

export function registerTabStateHandlers(services: TabHandlerServices): OperationName[] {
  const { channels, emit, sessionManager, sessionSwitch, messageSender, terminalAttention } = services;
  return [
    registerHandler(channels, 'openSession', async (payload) => {
      const { sessionId, draft } = validate('openSession', openSessionSchema, payload);
      await sessionSwitch.switch(sessionId, draft);
    }),
    registerHandler(channels, 'command', (payload) => {
      const { command, args = '' } = validate('command', commandSchema, payload ?? {});
      return messageSender.sendCommand(command, args, os.homedir());
    }),
    registerHandler(channels, 'requestTabState', async (payload) => {
      const { scope } = validate('requestTabState', tabStateSchema, payload ?? {});
      sessionManager.setActiveScope(scope);
      messageSender.bootstrapCapabilities(os.homedir()).catch((error: unknown) => {
        log.warn('could not announce the models and permission modes', error);
      });
      await sessionSwitch.pull(scope);
      // After a reload, the page doesn't know the status of the agents in terminals.
      for (const [sessionId, status] of terminalAttention) emit({ type: 'agentStatus', sessionId, status });
    }),
    registerHandler(channels, 'readEarlierMessages', (payload) =>
      sessionSwitch.longConversations.takePart(validate('readEarlierMessages', earlierSchema, payload).earlierId),
    ),
    registerHandler(channels, 'startNewChat', (payload) =>
      sessionSwitch.startNewChat(validate('startNewChat', newChatSchema, payload ?? {}).scope),
    ),
  ];
}
