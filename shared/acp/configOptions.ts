// Reads a session's configuration options as the agent reports them: the model, the permission mode and the thinking
// level. Unknown or malformed parts are ignored, because the list comes from outside the application.
import type { ModelInfo, ModelThinking, PermissionModeInfo, ThinkingAvailability } from '@/shared/types/capabilities';
import { isPermissionMode } from '@/shared/types/session';
import { isRecord } from '@/shared/utils/unknownValues';
import { vendorMeta } from './capabilities';

export const MODEL_OPTION_ID = 'model';
export const PERMISSION_MODE_OPTION_ID = 'mode';
export const THINKING_OPTION_ID = 'thinking';

interface Choice {
  value: string;
  name: string;
  description?: string;
  _meta?: unknown;
}

const AVAILABILITIES: readonly string[] = ['multiple', 'fixed', 'provider-controlled', 'unsupported', 'routed'];

const find = (options: readonly unknown[] | null | undefined, id: string): Record<string, unknown> | undefined =>
  options?.filter(isRecord).find((option) => option.id === id);

function readChoices(option: Record<string, unknown> | undefined): Choice[] | undefined {
  if (!option || !Array.isArray(option.options)) return undefined;
  return option.options
    .flatMap((entry: unknown): unknown[] => (isRecord(entry) && Array.isArray(entry.options) ? entry.options : [entry]))
    .filter(isRecord)
    .filter((entry) => typeof entry.value === 'string')
    .map((entry) => ({
      value: entry.value as string,
      name: typeof entry.name === 'string' ? entry.name : (entry.value as string),
      ...(typeof entry.description === 'string' && { description: entry.description }),
      _meta: entry._meta,
    }));
}

function readThinking(meta: unknown): ModelThinking | undefined {
  const { thinking } = vendorMeta(meta);
  if (!isRecord(thinking) || !AVAILABILITIES.includes(thinking.availability as string)) return undefined;
  return {
    availability: thinking.availability as ThinkingAvailability,
    levels: Array.isArray(thinking.levels) ? thinking.levels.filter((level) => typeof level === 'string') : [],
    ...(typeof thinking.currentValue === 'string' && { currentValue: thinking.currentValue }),
    ...(thinking.virtual === 'auto' && { virtual: 'auto' as const }),
  };
}

export const offersOption = (options: readonly unknown[] | null | undefined, id: string): boolean =>
  find(options, id) !== undefined;

export const readCurrentValue = (options: readonly unknown[] | null | undefined, id: string): string | null => {
  const value = find(options, id)?.currentValue;
  return typeof value === 'string' && value ? value : null;
};

/** The available models, or undefined if the options contain no model option. */
export function readModels(options: readonly unknown[] | null | undefined): ModelInfo[] | undefined {
  return readChoices(find(options, MODEL_OPTION_ID))?.map(({ value, name, description, _meta }) => {
    const thinking = readThinking(_meta);
    return { modelId: value, name, ...(description && { description }), ...(thinking && { thinking }) };
  });
}

/**
 * The available permission modes, or undefined if the options contain no mode option. Leaves out those that a newer
 * agent has added, because a session can't store them.
 */
export const readPermissionModes = (options: readonly unknown[] | null | undefined): PermissionModeInfo[] | undefined =>
  readChoices(find(options, PERMISSION_MODE_OPTION_ID))
    ?.filter(({ value }) => isPermissionMode(value))
    .map(({ value, name, description }) => ({ id: value, name, ...(description && { description }) }));

export const readCurrentModel = (options: readonly unknown[] | null | undefined) =>
  readCurrentValue(options, MODEL_OPTION_ID);
export const readCurrentPermissionMode = (options: readonly unknown[] | null | undefined) =>
  readCurrentValue(options, PERMISSION_MODE_OPTION_ID);
