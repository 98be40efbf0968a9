// Describes what a subagent is doing, or how it ended.
import type { SubagentStatus } from '@/shared/types/transcript';
import type { ToolStateStatus } from '@/ui/foundation/session/types';
import { durationPhrase } from '../controls/durationPhrase';

const LABELS: Record<SubagentStatus, string> = {
  completed: 'Completed',
  failed: 'Failed',
  aborted: 'Aborted',
  running: 'Running',
  unknown: 'Finished',
};

export function statusDetail(status: SubagentStatus, durationMs: number | undefined): string {
  const duration = status === 'running' ? undefined : durationPhrase(durationMs);
  return LABELS[status] + (duration ? ` · worked ${duration}` : '');
}

export type NativeStatus = 'running' | 'completed' | 'failed';

export const nativeStatus = (status: ToolStateStatus): NativeStatus =>
  status === 'done' ? 'completed' : status === 'error' ? 'failed' : 'running';
