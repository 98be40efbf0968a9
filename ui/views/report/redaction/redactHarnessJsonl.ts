// Redacts the agent's log of a session. The log has one event per line, and the event's type decides which values are
// kept.
import { isRecord } from '@/shared/utils/unknownValues';
import { type KeepKeys, mapRecord, NO_KEYS, REDACTED, redactContentBlocks, redactStringsDeep } from './redactValues';

const SAFE_EVENT_KEYS: KeepKeys = new Set(['type', 'id', 'parentId', 'timestamp']);

/** Further keys that are kept, by event type. */
const SAFE_KEYS_BY_TYPE: ReadonlyMap<unknown, KeepKeys> = new Map([
  ['model_change', new Set(['provider', 'modelId'])],
  ['session', new Set(['version', 'workIds'])],
  ['custom', new Set(['customType'])],
  ['custom_message', new Set(['customType'])],
]);

const SAFE_JSONL_MESSAGE_KEYS: KeepKeys = new Set([
  'role',
  'toolCallId',
  'toolName',
  'id',
  'timestamp',
  'isError',
  'model',
  'provider',
  'api',
  'stopReason',
  'rawStopReason',
  'responseId',
  'workIds',
  'thinkingLevel',
]);

/** Doesn't contain `name`: below the top level, it may be the name of anything. */
const SAFE_CUSTOM_DATA_NESTED_KEYS: KeepKeys = new Set([
  'mode',
  'source',
  'initiatedBy',
  'trigger',
  'workId',
  'workIds',
  'version',
  'requestedId',
  'provider',
  'modelId',
  'id',
  'api',
  'stopReason',
  'traceId',
  'traceIds',
  'requestId',
]);
const SAFE_CUSTOM_DATA_KEYS: KeepKeys = new Set([...SAFE_CUSTOM_DATA_NESTED_KEYS, 'name']);
const SAFE_CONTEXT_ASSEMBLY_KEYS: KeepKeys = new Set([...SAFE_CUSTOM_DATA_KEYS, 'reason']);

const SAFE_CUSTOM_MESSAGE_BLOCK_KEYS: KeepKeys = new Set(['type', 'id', 'thinkingLevel']);
const SAFE_CUSTOM_MESSAGE_DETAILS_KEYS: KeepKeys = new Set(['reason']);

/** Components whose names are slugs, and can therefore be kept. */
const CONTEXT_ASSEMBLY_SLUG_NAME_KINDS: ReadonlySet<unknown> = new Set(['skill', 'toolSnippet', 'guideline']);

/** Never throws: a line that can't be redacted is replaced with an object that says why. */
export const redactHarnessJsonl = (raw: string): string =>
  raw
    .split('\n')
    .filter((line) => line.trim() !== '')
    .map(redactLine)
    .join('\n');

function redactLine(line: string): string {
  try {
    const event: unknown = JSON.parse(line);
    return JSON.stringify(isRecord(event) ? redactJsonlEvent(event) : { error: 'unexpected event shape' });
  } catch {
    return JSON.stringify({ error: 'unparseable event' });
  }
}

function redactJsonlEvent(event: Record<string, unknown>) {
  const { type, customType } = event;
  const safeKeys = SAFE_KEYS_BY_TYPE.get(type) ?? NO_KEYS;
  return mapRecord(event, (key, value) => {
    if (SAFE_EVENT_KEYS.has(key) || safeKeys.has(key)) return value;
    if (type === 'custom' && key === 'data')
      return customType === 'context_assembly' ? redactContextAssemblyData(value) : redactCustomData(value);
    if (type === 'custom_message' && key === 'content' && Array.isArray(value))
      return redactStringsDeep(value, SAFE_CUSTOM_MESSAGE_BLOCK_KEYS);
    if (type === 'custom_message' && key === 'details')
      return redactStringsDeep(value, SAFE_CUSTOM_MESSAGE_DETAILS_KEYS);
    if (type === 'message' && key === 'message') return redactJsonlMessage(value);
    return redactStringsDeep(value);
  });
}

function redactJsonlMessage(message: unknown): unknown {
  if (!isRecord(message)) return REDACTED;
  return mapRecord(message, (key, value) => {
    if (SAFE_JSONL_MESSAGE_KEYS.has(key)) return value;
    if (key === 'content' && Array.isArray(value)) return redactContentBlocks(value);
    // A tool's result may use the same keys for the user's data, such as the id of a customer.
    return redactStringsDeep(value, key === 'details' ? NO_KEYS : SAFE_JSONL_MESSAGE_KEYS);
  });
}

function redactCustomData(data: unknown): unknown {
  if (!isRecord(data)) return redactStringsDeep(data);
  return mapRecord(data, (key, value) => {
    if (SAFE_CUSTOM_DATA_KEYS.has(key)) return value;
    if (key === 'toolCalls' && Array.isArray(value)) return value.map(redactDebugToolCall);
    return redactStringsDeep(value, SAFE_CUSTOM_DATA_NESTED_KEYS);
  });
}

function redactDebugToolCall(call: unknown): unknown {
  if (!isRecord(call)) return REDACTED;
  return mapRecord(call, (key, value) => (key === 'id' || key === 'name' ? value : redactStringsDeep(value)));
}

/** Redacts the record of how the agent assembled its context. */
function redactContextAssemblyData(data: unknown): unknown {
  if (!isRecord(data)) return redactStringsDeep(data);
  return mapRecord(data, (key, value) => {
    if ((key === 'components' || key === 'sections') && Array.isArray(value))
      return value.map(redactContextAssemblyComponent);
    return SAFE_CONTEXT_ASSEMBLY_KEYS.has(key) ? value : redactStringsDeep(value, SAFE_CONTEXT_ASSEMBLY_KEYS);
  });
}

function redactContextAssemblyComponent(component: unknown): unknown {
  if (!isRecord(component)) return REDACTED;
  return mapRecord(component, (key, value) => {
    if (key === 'kind') return value;
    if (key !== 'name' || typeof value !== 'string') return redactStringsDeep(value);
    return CONTEXT_ASSEMBLY_SLUG_NAME_KINDS.has(component.kind) ? value : REDACTED;
  });
}
