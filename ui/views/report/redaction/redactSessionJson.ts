// Redacts a session's record by removing what the user and the agent said.
import { isRecord } from '@/shared/utils/unknownValues';
import { type KeepKeys, mapRecord, REDACTED, redactContentBlocks, redactStringsDeep } from './redactValues';

const SAFE_SESSION_KEYS: KeepKeys = new Set([
  'id',
  'acpSessionId',
  'createdAt',
  'updatedAt',
  'lastUserPromptAt',
  'scope',
  'permissionMode',
  'codeMode',
  'model',
  'status',
  'needsInput',
  'blockedBy',
  'archived',
  'prs',
  'commits',
  'files',
  'additions',
  'deletions',
  'isWorktree',
  'usage',
  'modelHistory',
]);

/** Doesn't contain `name`: below the top level, it may be the name of an attached file. */
const SAFE_MESSAGE_NESTED_KEYS: KeepKeys = new Set([
  'role',
  'modelId',
  'messageId',
  'id',
  'success',
  'timestamp',
  'toolCallId',
  'tool_call_id',
]);
const SAFE_MESSAGE_KEYS: KeepKeys = new Set([...SAFE_MESSAGE_NESTED_KEYS, 'name']);

const SAFE_TOOL_CALL_KEYS: KeepKeys = new Set(['id', 'name', 'success', 'durationMs']);

/** Never throws: a file that can't be redacted is replaced with an object that says why. */
export function redactSessionJson(raw: string): string {
  try {
    const session: unknown = JSON.parse(raw);
    return JSON.stringify(isRecord(session) ? redactSession(session) : { error: 'unexpected session shape' }, null, 2);
  } catch {
    return JSON.stringify({ error: 'unparseable session file' }, null, 2);
  }
}

const redactSession = (session: Record<string, unknown>) =>
  mapRecord(session, (key, value) => {
    if (SAFE_SESSION_KEYS.has(key)) return value;
    if (key === 'messages' && Array.isArray(value)) return value.map(redactMessage);
    return redactStringsDeep(value, SAFE_SESSION_KEYS);
  });

function redactMessage(message: unknown): unknown {
  if (!isRecord(message)) return { role: 'unknown', content: REDACTED };
  return mapRecord(message, (key, value) => {
    if (SAFE_MESSAGE_KEYS.has(key)) return value;
    if (key === 'content') return redactContent(value);
    if ((key === 'toolCalls' || key === 'tool_calls') && Array.isArray(value)) return value.map(redactToolCall);
    return redactStringsDeep(value, SAFE_MESSAGE_NESTED_KEYS);
  });
}

function redactContent(content: unknown): unknown {
  // Always redact a message's text, even if it looks like a timestamp.
  if (typeof content === 'string') return REDACTED;
  return Array.isArray(content) ? redactContentBlocks(content) : redactStringsDeep(content);
}

function redactToolCall(call: unknown): unknown {
  if (!isRecord(call)) return REDACTED;
  return mapRecord(call, (key, value) => {
    if (SAFE_TOOL_CALL_KEYS.has(key)) return value;
    if (key === 'result') return REDACTED;
    if (key === 'args' || (key === 'locations' && Array.isArray(value))) return redactStringsDeep(value);
    return redactStringsDeep(value, SAFE_TOOL_CALL_KEYS);
  });
}
