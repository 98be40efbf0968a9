// The session tabs: opening, closing, renaming and deleting them, and what the page shows when it switches to a mode.
import os from 'node:os';
import { z } from 'zod';
import { notStored } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { emitTabState } from '@/main/orchestration/sessionLists';
import { appendCliSessionInfo } from '@/main/sessions/harnessLog';
import { isRemoteSession, sessionScopeSchema } from '@/shared/types/session';
import { type Handlers, on } from './registerHandler';
import { PAGE_STEPS, runPurgeSteps, STOP_STEPS, TERMINAL_STEPS, undeletedError, WORKTREE_STEPS } from './sessionPurge';
import type { IpcServices } from './services';

const log = createLogger('lifecycle');

const text = z.string().min(1);
const sessionTargetSchema = z.object({ sessionId: text });
const deleteSchema = sessionTargetSchema.extend({ acpSessionId: z.string().optional() });
const renameSchema = z.object({ sessionId: text, title: text.trim() });
const commandSchema = z.object({ command: text, args: z.string().optional() });
const tabStateSchema = z.object({ scope: sessionScopeSchema });
const earlierSchema = z.object({ earlierId: text });
const newChatSchema = z.object({ scope: sessionScopeSchema.default('chat') });

export function tabHandlers(services: IpcServices): Handlers {
  const { emit, sessionManager, sessionStore, sessionSwitch, messageSender, terminalAttention } = services;
  return {
    closeTab: on(sessionTargetSchema, async ({ sessionId }) => {
      await sessionSwitch.leave(async () => {
        const closed = await sessionManager.closeTab(sessionId);
        await runPurgeSteps(TERMINAL_STEPS, services, { id: sessionId });
        return closed;
      });
    }),
    deleteSessionTab: on(deleteSchema, async ({ sessionId }) => {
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
    renameSession: on(renameSchema, async ({ sessionId, title }) => {
      if (title !== '') await renameSession(services, sessionId, title);
    }),
    openSession: on(sessionTargetSchema, ({ sessionId }) => sessionSwitch.switch(sessionId)),
    command: on(commandSchema, ({ command, args = '' }) => messageSender.sendCommand(command, args, os.homedir())),
    requestTabState: on(tabStateSchema, async ({ scope }) => {
      sessionManager.setActiveScope(scope);
      messageSender.bootstrapCapabilities(os.homedir()).catch((error: unknown) => {
        log.warn('could not announce the models and permission modes', error);
      });
      await sessionSwitch.pull(scope);
      // After a reload, the page doesn't know the status of the agents in terminals.
      for (const [sessionId, status] of terminalAttention) emit({ type: 'agentStatus', sessionId, status });
    }),
    readEarlierMessages: on(earlierSchema, ({ earlierId }) => sessionSwitch.longConversations.takePart(earlierId)),
    startNewChat: on(newChatSchema, ({ scope }) => {
      sessionManager.startNewChat(scope);
      emitTabState(services, scope);
    }),
  };
}

/** The agent also stores the title in its log. While a session is open there, only the agent may write to that log. */
async function renameSession(services: IpcServices, sessionId: string, title: string): Promise<void> {
  const { acpHandler, sessionManager, sessionStore } = services;
  const id = await sessionManager.resolveFileId(sessionId);
  const session = await sessionStore.get(id);
  let isTitleUnsent: boolean | undefined;
  if (session && isRemoteSession(session)) {
    // Without a connection to its workspace, the agent gets the title with the next prompt.
    await acpHandler.setSessionTitle(id, title).catch(() => (isTitleUnsent = true));
  } else if (acpHandler.getSessionState(id)) {
    await acpHandler.setSessionTitle(id, title);
  } else {
    if (!session) throw new Error(`renameSession: unknown session ${sessionId}`);
    if (session.acpSessionId && session.cwd) await appendCliSessionInfo(session.cwd, session.acpSessionId, title);
  }
  if (!(await sessionStore.rename(id, title, isTitleUnsent))) {
    throw notStored('The new title');
  }
}
