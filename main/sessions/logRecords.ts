// Reads the contents of single lines of an agent's log: message blocks, ratings, routing, artifacts, subagents.
// Anything without the expected form is ignored.
import { fileUriFromPath } from '@/shared/acp/content';
import { canonicalModelRef, canonicalModelRefOf } from '@/shared/constants/models';
import type {
  ArtifactItem,
  ChatToolCall,
  MessageFeedback,
  RoutingDecisionItem,
  SubagentRecord,
  SubagentStatus,
  ToolChatMessage,
} from '@/shared/types/transcript';
import { basenamePath } from '@/shared/utils/attachments';
import { asEpochMs } from '@/shared/utils/timestamps';
import { asText, isRecord } from '@/shared/utils/unknownValues';
import type { HarnessMessage } from './harnessLog';

export function readBlocks(message: HarnessMessage): { text: string; thoughts: string[]; calls: ChatToolCall[] } {
  const texts: string[] = [];
  const thoughts: string[] = [];
  const calls: ChatToolCall[] = [];
  for (const block of message.content) {
    if (!isRecord(block)) continue;
    if (block.type === 'text' && typeof block.text === 'string') texts.push(block.text);
    else if (block.type === 'thinking' && typeof block.thinking === 'string') thoughts.push(block.thinking);
    else if (block.type === 'toolCall' && typeof block.id === 'string' && typeof block.name === 'string') {
      calls.push({ id: block.id, name: block.name, args: isRecord(block.arguments) ? block.arguments : {} });
    }
  }
  // Most messages have one text, which may be long: joining would copy it.
  return { text: texts.length === 1 ? texts[0]! : texts.join('\n'), thoughts, calls };
}

/** Whether the call with this result continues in the background. */
export const isHandoff = ({ details }: ToolChatMessage): boolean => isRecord(details) && details.handoff === true;

export function parseFeedbackSummary(data: unknown): MessageFeedback | undefined {
  if (!isRecord(data)) return undefined;
  const { sentiment, reason } = data;
  if (sentiment !== 'positive' && sentiment !== 'negative') return undefined;
  return typeof reason === 'string' ? { sentiment, reason } : { sentiment };
}

export function parseRoutingDecision(data: unknown): RoutingDecisionItem | undefined {
  if (!isRecord(data)) return undefined;
  const { requestedId, provider, modelId } = data;
  if (typeof requestedId !== 'string' || typeof provider !== 'string' || typeof modelId !== 'string') return undefined;
  return {
    type: 'routing-decision',
    role: 'routing-decision',
    content: null,
    requestedModelId: canonicalModelRef(requestedId),
    routedModelId: canonicalModelRefOf(provider, modelId),
  };
}

export function parseGeneratedArtifacts(data: unknown): ArtifactItem[] {
  if (!isRecord(data) || !Array.isArray(data.artifacts)) return [];
  return data.artifacts.flatMap((item: unknown): ArtifactItem[] => {
    if (!isRecord(item) || typeof item.path !== 'string' || !item.path) return [];
    const artifact = {
      uri: fileUriFromPath(item.path),
      name: asText(item.name) ?? basenamePath(item.path),
      mimeType: asText(item.mimeType),
    };
    return [{ type: 'artifact', role: 'artifact', content: null, artifact }];
  });
}

const SUBAGENT_STATUSES: Readonly<Record<string, SubagentStatus>> = {
  completed: 'completed',
  success: 'completed',
  failed: 'failed',
  error: 'failed',
  aborted: 'aborted',
  cancelled: 'aborted',
  canceled: 'aborted',
  running: 'running',
  queued: 'running',
  started: 'running',
};

const epochMs = (value: unknown) => asEpochMs(typeof value === 'string' ? Date.parse(value) : value);

export function parseSubagentRecord(data: unknown): SubagentRecord | undefined {
  if (!isRecord(data) || typeof data.id !== 'string' || !data.id) return undefined;
  const type = asText(data.type);
  const status = asText(data.status) ?? '';
  const startedAt = epochMs(data.startedAt);
  const completedAt = epochMs(data.completedAt);
  return {
    id: data.id,
    type: type?.trim() ? type : 'Agent',
    description: asText(data.description) ?? '',
    status: Object.hasOwn(SUBAGENT_STATUSES, status) ? SUBAGENT_STATUSES[status]! : 'unknown',
    toolCallId: asText(data.toolCallId) || undefined,
    startedAt,
    completedAt,
    durationMs: startedAt === undefined || completedAt === undefined ? undefined : Math.max(0, completedAt - startedAt),
    abortReason: asText(data.abortReason),
    result: asText(data.result),
    sessionFile: asText(data.sessionFile ?? data.outputFile) || undefined,
  };
}
