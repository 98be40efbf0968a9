// The status of a tool call as events carry it.
import type { ToolCallParams } from '@/main/sessionProvider/types';
import { TOOL_CALL_STATUSES, type ToolCallStatus } from '@/shared/acp/protocol';

export const isSettled = (status: string | undefined): status is 'completed' | 'failed' =>
  status === 'completed' || status === 'failed';

/** Nothing for a status that the page does not know. */
export const toolStatus = (status: string | undefined): ToolCallStatus | undefined =>
  TOOL_CALL_STATUSES.find((known) => known === status);

/** The event that announces a tool call never says that it has ended: the events after it do. */
export const announcement = (params: ToolCallParams) => ({
  ...params,
  status: isSettled(params.status) ? undefined : toolStatus(params.status),
});
