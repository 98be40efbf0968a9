// Names and codes of the Agent Client Protocol that the application uses.

export const ACP_PROTOCOL_VERSION = 1;

/** The kinds of `session/update` that the application reads. */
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

/** Updates that describe the session itself, independent of any turn. */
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
/** Whether the call has ended. */
export const isSettled = (status: string | undefined): status is 'completed' | 'failed' =>
  status === 'completed' || status === 'failed';

export const PERMISSION_OPTION_KINDS = ['allow_once', 'allow_always', 'reject_once', 'reject_always'] as const;
export type PermissionOptionKind = (typeof PERMISSION_OPTION_KINDS)[number];

export const isAllowKind = (kind: string): boolean => kind === 'allow_once' || kind === 'allow_always';
export const isRejectKind = (kind: string): boolean => kind === 'reject_once' || kind === 'reject_always';

/** Error code of a request that requires signing in first. */
export const ACP_AUTH_ERROR_CODE = -32000;
/** JSON-RPC error code for an unknown method. */
export const ACP_METHOD_NOT_FOUND_CODE = -32601;
/** Error code that the page receives if the agent doesn't know a method. */
export const AGENT_UNSUPPORTED = 'AGENT_UNSUPPORTED';
/** JSON-RPC error code for an internal error. With some messages it also means that signing in failed. */
export const ACP_INTERNAL_ERROR_CODE = -32603;
