// Short labels in conversation rows: model names, times, and why the agent resumed.
import { isAutoModel } from '@/shared/constants/models';
import type { ModelInfo } from '@/shared/types/capabilities';
import { fullTimestamp, relativeLabel } from '@/ui/foundation/kit/time';
import type { BackgroundSettle } from '@/ui/foundation/session/types';

type Models = readonly Pick<ModelInfo, 'modelId' | 'name'>[];

/** Falls back to the last part of the id if the model isn't offered here. */
export const resolveModelDisplayName = (models: Models, modelId: string): string =>
  models.find((model) => model.modelId === modelId)?.name || modelId.slice(modelId.lastIndexOf('/') + 1);

/** Names the requested model and, in brackets, the one that replied if it is a different one. */
export function resolvePromptSummaryLabel(
  models: Models,
  requestedModelId?: string,
  responseModelId?: string,
): string | undefined {
  const nameOf = (modelId: string) => resolveModelDisplayName(models, modelId);
  if (isAutoModel(requestedModelId)) {
    return !responseModelId || isAutoModel(responseModelId) ? 'Auto' : `Auto (${nameOf(responseModelId)})`;
  }
  if (requestedModelId && responseModelId && requestedModelId !== responseModelId) {
    return `${nameOf(requestedModelId)} (${nameOf(responseModelId)})`;
  }
  const modelId = responseModelId || requestedModelId;
  return modelId ? nameOf(modelId) : undefined;
}

export function resolveRoutingDecisionLabel(models: Models, requestedModelId: string, routedModelId: string): string {
  const routed = resolveModelDisplayName(models, routedModelId);
  if (isAutoModel(requestedModelId)) return `Auto picked ${routed}`;
  return `${resolveModelDisplayName(models, requestedModelId)} was changed to ${routed}`;
}

export function messageTimestamp(time: number | undefined, now = Date.now(), locale?: string) {
  if (time === undefined || !Number.isFinite(time)) return null;
  return { label: relativeLabel(time, now, locale), title: fullTimestamp(time, locale) };
}

/** Says why the agent resumed by itself. */
export function markerLabel(settles: readonly BackgroundSettle[]): string {
  const command = (settle: BackgroundSettle) => `\`${settle.command}\``;
  const outcome = ({ status }: BackgroundSettle) => (status === 'error' ? 'failed' : 'finished');
  const [first] = settles;
  if (!first) return 'Resumed after a background task finished';
  if (settles.length === 1) return `Resumed after background task ${command(first)} ${outcome(first)}`;
  if (settles.every(({ status }) => status === first.status)) {
    return `Resumed after background tasks ${settles.map(command).join(', ')} ${outcome(first)}`;
  }
  return `Resumed after background tasks: ${settles.map((settle) => `${command(settle)} ${outcome(settle)}`).join(', ')}`;
}
