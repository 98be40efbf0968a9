// The words of the Agent Client Protocol that both the application and the harness use by name.

export const ACP_PROTOCOL_VERSION = 1;

/** Kinds of `session/update` that the application reads. */
export const SESSION_UPDATE = {
  userMessageChunk: 'user_message_chunk',
  agentMessageChunk: 'agent_message_chunk',
  agentThoughtChunk: 'agent_thought_chunk',
  toolCall: 'tool_call',
  toolCallUpdate: 'tool_call_update',
  plan: 'plan',
  sessionInfo: 'session_info_update',
  availableCommands: 'available_commands_update',
  configOption: 'config_option_update',
  usage: 'usage_update',
  subagent: 'subagent_update',
  sessionMessage: 'session_message',
} as const;
export type SessionUpdateKind = (typeof SESSION_UPDATE)[keyof typeof SESSION_UPDATE];

/** Updates that describe a session whatever turn is running. */
export const SESSION_METADATA_UPDATES: readonly SessionUpdateKind[] = [
  SESSION_UPDATE.sessionInfo,
  SESSION_UPDATE.availableCommands,
  SESSION_UPDATE.configOption,
  SESSION_UPDATE.usage,
];

export const STOP_REASONS = ['end_turn', 'max_tokens', 'max_turn_requests', 'refusal', 'cancelled'] as const;
export type StopReason = (typeof STOP_REASONS)[number];

export const TOOL_KINDS = [
  'read',
  'edit',
  'delete',
  'move',
  'search',
  'execute',
  'think',
  'fetch',
  'switch_mode',
  'other',
] as const;
export type ToolKind = (typeof TOOL_KINDS)[number];

export const TOOL_CALL_STATUSES = ['pending', 'in_progress', 'completed', 'failed'] as const;
export type ToolCallStatus = (typeof TOOL_CALL_STATUSES)[number];
/** The call has ended. */
export const isSettled = (status: string | undefined): status is 'completed' | 'failed' =>
  status === 'completed' || status === 'failed';

export const PERMISSION_OPTION_KINDS = ['allow_once', 'allow_always', 'reject_once', 'reject_always'] as const;
export type PermissionOptionKind = (typeof PERMISSION_OPTION_KINDS)[number];

export const isAllowKind = (kind: string): boolean => kind === 'allow_once' || kind === 'allow_always';
export const isRejectKind = (kind: string): boolean => kind === 'reject_once' || kind === 'reject_always';

/** Error code of a request that needs a sign-in first. */
export const ACP_AUTH_ERROR_CODE = -32000;
/** JSON-RPC's answer to a method that the other side does not have. */
export const ACP_METHOD_NOT_FOUND_CODE = -32601;
/** The code under which the page learns of that. */
export const AGENT_UNSUPPORTED = 'AGENT_UNSUPPORTED';
/** JSON-RPC's internal error; with some messages it is a sign-in failure too. */
export const ACP_INTERNAL_ERROR_CODE = -32603;
