// Labels for a task's next run and its model.
import { type ScheduledTask, TASK_MODEL_DEFAULT } from '@/shared/types/scheduledTask';
import { clockTime, MONTH_SHORT, nextOccurrence, WEEKDAY_SHORT } from '@/shared/utils/schedule';
import type { ModelInfo } from '@/shared/types/capabilities';

/** Counts the days between the local dates of two instants. It is exact even if a day has 23 or 25 hours. */
function daysBetween(from: number, to: number): number {
  const [start, end] = [from, to].map((instant) => {
    const date = new Date(instant);
    return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate());
  });
  return (end! - start!) / 86_400_000;
}

export function nextRunLabel({ enabled, schedule }: ScheduledTask, now: number): string {
  if (!enabled) return 'Paused';
  const next = nextOccurrence(schedule, now);
  if (next === null) return 'Manual';
  const time = clockTime(next);
  const days = daysBetween(now, next);
  if (days === 0) return `Next: Today ${time}`;
  if (days === 1) return `Next: Tomorrow ${time}`;
  const date = new Date(next);
  return `Next: ${WEEKDAY_SHORT[date.getDay()]} ${date.getDate()} ${MONTH_SHORT[date.getMonth()]}, ${time}`;
}

const nameOf = (modelId: string, models: readonly ModelInfo[]): string | undefined =>
  models.find((model) => model.modelId === modelId)?.name;

export const defaultModelLabel = (defaultModelId: string, models: readonly ModelInfo[]): string =>
  nameOf(defaultModelId, models) ?? 'Default';

export const modelLabel = (modelId: string, defaultModelId: string, models: readonly ModelInfo[]): string =>
  modelId === TASK_MODEL_DEFAULT ? defaultModelLabel(defaultModelId, models) : (nameOf(modelId, models) ?? modelId);
