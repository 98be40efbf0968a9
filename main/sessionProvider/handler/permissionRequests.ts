// The open permission requests of all sessions. Each is removed when it is answered or cancelled.
import { isDeepStrictEqual } from 'node:util';
import type { PermissionOption, RequestPermissionOutcome } from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import { isAllowKind, isRejectKind, type PermissionOptionKind } from '@/shared/acp/protocol';
import type { CancelledPermissions, PermissionToolCall } from '../types';
import type { ApprovalPrompt } from './handlerTypes';

const log = createLogger('acpHandler.requestHandler');

/** A request as the agent sent it. */
interface AgentRequest {
  toolCall: PermissionToolCall;
  options: PermissionOption[];
}

interface OpenRequest {
  /** The session that asked; for a subagent, its own id. */
  acpSessionId: string;
  asked: AgentRequest;
  prompt: ApprovalPrompt;
  /** Answers the request with the option that the user chose, or cancels it if there is none. */
  settle(kind?: PermissionOptionKind, optionId?: string): void;
}

export class PermissionRequests {
  /** Keyed by approval id. */
  private readonly open = new Map<string, OpenRequest>();

  /** `isRemote` returns true if the session's agent runs in a remote workspace. */
  constructor(private readonly isRemote: (acpSessionId: string) => boolean) {}

  /** The requests of the local agent. */
  private get local(): OpenRequest[] {
    return [...this.open.values()].filter(({ acpSessionId }) => !this.isRemote(acpSessionId));
  }

  get localCount(): number {
    return this.local.length;
  }

  /** In the order in which they were asked. */
  get prompts(): ApprovalPrompt[] {
    return [...this.open.values()].map(({ prompt }) => prompt);
  }

  /** Returns the request that was answered, or undefined if it is no longer open. */
  answer(approvalId: string, kind: PermissionOptionKind, optionId?: string): ApprovalPrompt | undefined {
    const request = this.open.get(approvalId);
    request?.settle(kind, optionId);
    return request?.prompt;
  }

  /** Shows the request and waits until it is answered or cancelled. */
  ask(
    acpSessionId: string,
    asked: AgentRequest,
    card: Omit<ApprovalPrompt, 'approvalId'>,
    show: (prompt: ApprovalPrompt) => void,
  ): Promise<RequestPermissionOutcome> {
    // If the agent repeats a request unchanged, both share the answer. Any other request must be shown separately,
    // because the user must see what they allow.
    const earlier = [...this.open.values()].find(
      (other) => other.acpSessionId === acpSessionId && isDeepStrictEqual(other.asked, asked),
    );
    const prompt = earlier?.prompt ?? { ...card, approvalId: this.freeApprovalId(acpSessionId, card.toolCallId) };
    const { approvalId } = prompt;
    return new Promise((resolve) => {
      const settle: OpenRequest['settle'] = (kind, optionId) => {
        this.open.delete(approvalId);
        resolve(kind ? outcomeFor(asked.options, kind, optionId) : { outcome: 'cancelled' });
        earlier?.settle(kind, optionId);
      };
      this.open.set(approvalId, { acpSessionId, asked, prompt, settle });
      try {
        show(prompt);
      } catch (error) {
        log.error('permission prompt could not be shown', error);
        settle();
      }
    });
  }

  private freeApprovalId(acpSessionId: string, toolCallId: string): string {
    let id = JSON.stringify([acpSessionId, toolCallId]);
    for (let count = 2; this.open.has(id); count += 1) id = JSON.stringify([acpSessionId, toolCallId, count]);
    return id;
  }

  /** Cancels all of the session's requests, or only those for one tool call. */
  cancelSession(acpSessionId: string, onlyToolCallId?: string): CancelledPermissions {
    const toolCallIds: string[] = [];
    const childToolCallIds = new Map<string, string[]>();
    for (const request of [...this.open.values()]) {
      const { toolCallId, subagentSessionId: child } = request.prompt;
      if (request.acpSessionId !== acpSessionId || (onlyToolCallId ?? toolCallId) !== toolCallId) continue;
      request.settle();
      toolCallIds.push(toolCallId);
      if (child) childToolCallIds.set(child, [...(childToolCallIds.get(child) ?? []), toolCallId]);
    }
    return { toolCallIds, childToolCallIds };
  }

  cancelLocal(): void {
    for (const request of this.local) request.settle();
  }
}

/** Without an option's id, selects the offered option that is closest to the kind. */
function outcomeFor(
  options: PermissionOption[],
  kind: PermissionOptionKind,
  optionId?: string,
): RequestPermissionOutcome {
  const exact =
    options.find((option) => option.optionId === optionId) ?? options.find((option) => option.kind === kind);
  if (exact) return { outcome: 'selected', optionId: exact.optionId };
  if (isAllowKind(kind)) {
    const allowing = options.find((option) => isAllowKind(option.kind)) ?? options[0];
    return { outcome: 'selected', optionId: allowing?.optionId ?? '' };
  }
  const rejecting = options.find((option) => isRejectKind(option.kind));
  return rejecting ? { outcome: 'selected', optionId: rejecting.optionId } : { outcome: 'cancelled' };
}
