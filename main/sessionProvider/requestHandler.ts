// Answers what the harness asks on behalf of a session while a turn runs: may it run a tool, files, terminals.
import path from 'node:path';
import type { PermissionOption, RequestPermissionOutcome } from '@agentclientprotocol/sdk';
import { readSubagentSessionLink } from '@/shared/acp/content';
import { isAllowKind, isRejectKind, type PermissionOptionKind } from '@/shared/acp/protocol';
import { toolNameOf } from '@/shared/tools/toolNames';
import { isRecord } from '@/shared/utils/unknownValues';
import { createLogger } from '../core/logging';
import type { ApprovalPrompt, HandlerHost, PendingApprovals } from './handlerTypes';
import type { TerminalEntry, TerminalManager } from './terminalManager';
import type { AcpRequestHandler, CancelledPermissions, PermissionToolCall, TerminalExit } from './types';

const log = createLogger('acpHandler.requestHandler');

/** Text that no usual program runs. Everything else that the agent writes is left for the user to open. */
const PLAIN_DOCUMENTS = new Set(['.txt', '.text', '.md', '.markdown', '.rst', '.log']);

type SettlePermission = (outcome: RequestPermissionOutcome) => void;

/** The permission requests that wait for the user, of all sessions, so that a cancel reaches each of them. */
export class PermissionRequests {
  /** By approval id. */
  readonly pendingPermissionResolvers = new Map<string, SettlePermission>();
  /** By the harness's id of the asking session, then by approval id. */
  private readonly sessionPermissionRequests = new Map<string, Map<string, { toolCallId: string; subagentSessionId?: string }>>();

  get size(): number {
    return this.pendingPermissionResolvers.size;
  }

  /** Shows the prompt and waits until it is answered or cancelled. */
  ask(
    sessionId: string,
    prompt: ApprovalPrompt,
    options: PermissionOption[],
    pendingApprovals: PendingApprovals,
    show: (prompt: ApprovalPrompt) => void,
  ): Promise<RequestPermissionOutcome> {
    const { approvalId, toolCallId, subagentSessionId } = prompt;
    const requests = this.sessionPermissionRequests.get(sessionId) ?? new Map();
    this.sessionPermissionRequests.set(sessionId, requests);
    requests.set(approvalId, { toolCallId, ...(subagentSessionId !== undefined && { subagentSessionId }) });
    return new Promise((resolve) => {
      // A harness that asks again about the same tool call gets both requests answered by the one answer.
      const settleEarlier = this.pendingPermissionResolvers.get(approvalId);
      const answerEarlier = pendingApprovals.get(approvalId);
      const settle: SettlePermission = (outcome) => {
        this.pendingPermissionResolvers.delete(approvalId);
        pendingApprovals.delete(approvalId);
        requests.delete(approvalId);
        if (requests.size === 0 && this.sessionPermissionRequests.get(sessionId) === requests) {
          this.sessionPermissionRequests.delete(sessionId);
        }
        resolve(outcome);
      };
      this.pendingPermissionResolvers.set(approvalId, (outcome) => {
        settle(outcome);
        settleEarlier?.(outcome);
      });
      pendingApprovals.set(approvalId, (kind) => {
        settle(outcomeFor(kind, options));
        answerEarlier?.(kind);
      });
      try {
        show(prompt);
      } catch (error) {
        log.error('permission prompt could not be shown', error);
        settle({ outcome: 'cancelled' });
      }
    });
  }

  cancelSession(sessionId: string): CancelledPermissions {
    const toolCallIds: string[] = [];
    const childToolCallIds = new Map<string, string[]>();
    for (const [approvalId, { toolCallId, subagentSessionId }] of [...(this.sessionPermissionRequests.get(sessionId) ?? [])]) {
      this.pendingPermissionResolvers.get(approvalId)?.({ outcome: 'cancelled' });
      toolCallIds.push(toolCallId);
      if (subagentSessionId) childToolCallIds.set(subagentSessionId, [...(childToolCallIds.get(subagentSessionId) ?? []), toolCallId]);
    }
    return { toolCallIds, childToolCallIds };
  }

  cancelAll(): void {
    for (const settle of [...this.pendingPermissionResolvers.values()]) settle({ outcome: 'cancelled' });
  }
}

/** The offered option that comes nearest to the kind that the user chose. */
function outcomeFor(kind: PermissionOptionKind, options: PermissionOption[]): RequestPermissionOutcome {
  const exact = options.find((option) => option.kind === kind);
  if (exact) return { outcome: 'selected', optionId: exact.optionId };
  if (isAllowKind(kind)) {
    const allowing = options.find((option) => isAllowKind(option.kind)) ?? options[0];
    return { outcome: 'selected', optionId: allowing?.optionId ?? '' };
  }
  const rejecting = options.find((option) => isRejectKind(option.kind));
  return rejecting ? { outcome: 'selected', optionId: rejecting.optionId } : { outcome: 'cancelled' };
}

export interface RequestHandlerDeps {
  permissions: PermissionRequests;
  /** The application's session id for the harness's; a subagent's is its parent's. */
  getSessionId(acpSessionId: string): string | null;
  getSessionCwd(acpSessionId: string): string | null;
  host: HandlerHost;
  terminalManager: TerminalManager;
  pendingApprovals: PendingApprovals;
  onRequestApproval(prompt: ApprovalPrompt): void;
}

export function createRequestHandler(deps: RequestHandlerDeps): AcpRequestHandler {
  const { permissions, host, terminalManager, getSessionId, getSessionCwd } = deps;

  /** Paths are not confined to the working directory: the agent's own permission rules decide what it may touch. */
  async function resolvePath(sessionId: string, file: string, forWriting: boolean): Promise<string> {
    if (/^[A-Za-z]:\\/.test(file)) return file;
    const cwd = getSessionCwd(sessionId);
    if (cwd === null) throw new Error(`Failed to resolve file path: ${sessionId} was not found`);
    const rooted = /^[\\/]/.test(file);
    if (rooted && (await host.fs.exists(file))) return file;
    // An agent's "/src/main.ts" usually means the project's.
    const inProject = path.join(cwd, file.replace(/^[\\/]+/, '').replaceAll('\\', '/'));
    // A new file elsewhere on the machine: the project has no folder that it could have meant.
    if (rooted && forWriting && !(await host.fs.exists(path.dirname(inProject)))) return file;
    return inProject;
  }

  function getTerminal(terminalId: string): TerminalEntry {
    const terminal = terminalManager.get(terminalId);
    if (!terminal) throw new Error(`Terminal ${terminalId} not found`);
    return terminal;
  }

  return {
    onPermissionRequest(sessionId, toolCall, options, presentationSessionId) {
      const prompt = buildPrompt(sessionId, toolCall, options, getSessionId(presentationSessionId ?? sessionId));
      return permissions.ask(sessionId, prompt, options, deps.pendingApprovals, deps.onRequestApproval);
    },

    cancelPermissionRequests: (sessionId) => permissions.cancelSession(sessionId),

    async onReadFile(sessionId, file, line, limit) {
      const bytes = await host.fs.readFile(await resolvePath(sessionId, file, false));
      const content = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('utf8');
      if (line === undefined && limit === undefined) return { content };
      const start = Math.max(0, (line ?? 1) - 1);
      return { content: content.split('\n').slice(start, limit === undefined ? undefined : start + limit).join('\n') };
    },

    async onWriteFile(sessionId, file, content) {
      const target = await resolvePath(sessionId, file, true);
      await host.fs.writeFile(target, Buffer.from(content, 'utf8'));
      if (PLAIN_DOCUMENTS.has(path.extname(target).toLowerCase())) {
        await host.editor.openFile(target).catch((error: unknown) => {
          log.warn(`onWriteFile: failed to open editor for ${target}`, error);
        });
      }
      const cwd = getSessionCwd(sessionId);
      if (cwd !== null) host.emit({ type: 'workspaceChanged', cwd });
      return { result: null };
    },

    onTerminalCreate(sessionId, command, args, env, cwd, outputByteLimit) {
      const directory = cwd ?? getSessionCwd(sessionId);
      if (directory === null) throw new Error(`Failed to create terminal: session ${sessionId} was not found`);
      const owner = getSessionId(sessionId);
      return { terminalId: terminalManager.create(command, { args, env, cwd: directory, outputByteLimit, sessionId: owner }) };
    },

    onTerminalOutput(_sessionId, terminalId) {
      const terminal = getTerminal(terminalId);
      const { output, truncated } = terminal;
      return terminal.exitCode === null ? { output, truncated } : { output, truncated, exitStatus: exitStatus(terminal) };
    },

    onTerminalWaitForExit(_sessionId, terminalId) {
      const terminal = getTerminal(terminalId);
      if (terminal.exitCode !== null) return exitStatus(terminal);
      return new Promise<TerminalExit>((resolve) => terminal.exitResolvers.push(resolve));
    },

    onTerminalKill: (_sessionId, terminalId) => terminalManager.kill(terminalId),
    onTerminalRelease: (_sessionId, terminalId) => terminalManager.release(terminalId),
  };
}

function exitStatus({ exitCode, signal }: TerminalEntry): TerminalExit {
  return { exitCode, ...(signal && { signal }) };
}

function buildPrompt(
  acpSessionId: string,
  toolCall: PermissionToolCall,
  options: PermissionOption[],
  sessionId: string | null,
): ApprovalPrompt {
  const toolCallId = toolCall.toolCallId || String(Date.now());
  const { kind, title, rawInput } = toolCall;
  const subagentSessionId = readSubagentSessionLink(toolCall.content);
  return {
    type: 'requestApproval',
    sessionId,
    toolCallId,
    approvalId: JSON.stringify([acpSessionId, toolCallId]),
    ...(subagentSessionId !== undefined && { subagentSessionId }),
    name: toolNameOf({ kind, title }),
    args: isRecord(rawInput) ? rawInput : {},
    options: options.map((option) => ({ kind: option.kind, label: option.name })),
  };
}
