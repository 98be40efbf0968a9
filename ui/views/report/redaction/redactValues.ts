// The general rules for redaction. A JSON object keeps its structure, numbers and booleans. Of its strings, it only
// keeps timestamps and the values of keys that are known to contain no user data.
import { isRecord } from '@/shared/utils/unknownValues';

export const REDACTED = '<redacted>';

const ISO_TIMESTAMP = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d+)?(?:Z|[+-]\d{2}:?\d{2})?$/;

export type KeepKeys = ReadonlySet<string>;
export const NO_KEYS: KeepKeys = new Set();

/** Returns a new object with the same keys in the same order. */
export const mapRecord = (
  record: Record<string, unknown>,
  change: (key: string, value: unknown) => unknown,
): Record<string, unknown> =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(key, value)]));

/** Matches ordinary keys. Some objects use a file's path or the text of a question as the key. */
const FIELD_NAME = /^[\w$-]+$/;

const withoutTextKeys = (record: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(record).map(([key, value], index) => [FIELD_NAME.test(key) ? key : `${REDACTED} ${index}`, value]),
  );

/** Redacts all strings, at every depth, except timestamps and the values of `keepKeys`. */
export function redactStringsDeep(value: unknown, keepKeys: KeepKeys = NO_KEYS): unknown {
  if (typeof value === 'string') return ISO_TIMESTAMP.test(value) ? value : REDACTED;
  if (Array.isArray(value)) return value.map((item) => redactStringsDeep(item, keepKeys));
  if (!isRecord(value)) return value;
  return mapRecord(withoutTextKeys(value), (key, member) =>
    keepKeys.has(key) ? member : redactStringsDeep(member, keepKeys),
  );
}

const SAFE_CONTENT_BLOCK_KEYS: KeepKeys = new Set(['type', 'id', 'thinkingLevel']);

/**
 * A message consists of blocks of text, thinking and tool calls. Apart from values such as ids and types, only the name
 * of a tool is kept.
 */
function redactContentBlock(block: unknown): unknown {
  if (!isRecord(block)) return redactStringsDeep(block);
  return mapRecord(block, (key, value) =>
    SAFE_CONTENT_BLOCK_KEYS.has(key) || (key === 'name' && block.type === 'toolCall')
      ? value
      : redactStringsDeep(value),
  );
}

export const redactContentBlocks = (blocks: readonly unknown[]): unknown[] => blocks.map(redactContentBlock);
