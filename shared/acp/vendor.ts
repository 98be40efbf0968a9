// The vendor-specific part of the protocol: names of methods and notifications, the agent's capability flags, the
// features that the application opts into, and the keys of vendor fields in `_meta`.

/** The key of vendor records in `_meta`. */
export const VENDOR_KEY = 'vexel';

// Requests to the agent.
export const EXT_AUTH_STATUS_METHOD = '_vexel/auth_status';
export const EXT_SSO_BEGIN_METHOD = '_vexel/sso_begin';
export const EXT_SSO_AWAIT_METHOD = '_vexel/sso_await';
export const EXT_SSO_SELECT_ORG_METHOD = '_vexel/sso_select_org';
export const EXT_SSO_CREDENTIAL_METHOD = '_vexel/sso_credential';
export const EXT_SSO_CANCEL_METHOD = '_vexel/sso_cancel';
export const EXT_SET_ONBOARDING_FLAG_METHOD = '_vexel/set_onboarding_flag';
export const EXT_IMPORT_DISCOVER_METHOD = '_vexel/import_discover';
export const EXT_IMPORT_APPLY_METHOD = '_vexel/import_apply';
export const EXT_GET_PATH_TRUST_METHOD = '_vexel/get_path_trust';
export const EXT_SET_PATH_TRUST_METHOD = '_vexel/set_path_trust';
export const EXT_PROBE_MCP_SERVER_METHOD = '_vexel/probe_mcp_server';
export const EXT_STEERING_METHOD = '_vexel/steering';
export const EXT_COMPACT_METHOD = '_vexel/compact';
export const EXT_COMPACT_ABORT_METHOD = '_vexel/compact_abort';
export const EXT_MEMORY_STATUS_METHOD = '_vexel/memory_status';
export const EXT_SET_MEMORY_ENABLED_METHOD = '_vexel/set_memory_enabled';
export const EXT_LIST_RESOURCES_METHOD = '_vexel/list_resources';
export const EXT_FEEDBACK_METHOD = '_vexel/feedback';
export const EXT_SET_SESSION_TITLE_METHOD = '_vexel/set_session_title';
export const EXT_GET_MODEL_THINKING_METHOD = '_vexel/get_model_thinking';
export const EXT_SET_MODEL_THINKING_METHOD = '_vexel/set_model_thinking';

// Notifications from the agent.
export const EXT_QUEUE_DROPPED_NOTIFICATION = '_vexel/queue_dropped';
export const EXT_AGENT_ACTIVITY_NOTIFICATION = '_vexel/agent_activity';
export const EXT_ROUTED_MODEL_NOTIFICATION = '_vexel/routed_model';
export const EXT_BACKGROUND_RUN_START_NOTIFICATION = '_vexel/background_run_start';
export const EXT_BACKGROUND_RUN_END_NOTIFICATION = '_vexel/background_run_end';
/** An outdated free-form notification. The agent still sends it, and the application ignores it. */
export const EXT_NOTIFICATION_TYPE = '_vexel/pi_notify';

/** Flags in the vendor record of the agent's `agentCapabilities._meta`. */
export const AGENT_CAPABILITY = {
  steering: 'steering',
  compact: 'compact',
  compactAbort: 'compact_abort',
  setSessionTitle: 'set_session_title',
  feedback: 'feedback',
  memoryStatus: 'memory_status',
  setMemoryEnabled: 'set_memory_enabled',
  listResources: 'list_resources',
  sso: 'sso',
  ssoCredential: 'sso_credential',
  /** The value is the version of the model-thinking operations, not a boolean. */
  modelThinking: 'modelThinking',
} as const;
export type AgentCapabilityFlag = (typeof AGENT_CAPABILITY)[keyof typeof AGENT_CAPABILITY];

export const MODEL_THINKING_VERSION = 1;

/** The vendor record of `clientCapabilities._meta`: features that the application asks the agent to enable. */
export const CLIENT_OPT_INS = {
  artifacts: true,
  backgroundRuns: true,
  mcpOAuthTurn: true,
  modelThinking: MODEL_THINKING_VERSION,
  sso_credential: true,
} as const;

/** A key directly in the `_meta` of `session/load`. Without it, loading a session whose turn is still running fails. */
export const REATTACH_MID_TURN_META_KEY = 'vexel/reattachMidTurn';

/** Methods of `authenticate`. Regional variants end in "-" and the region's id. */
export const AUTH_METHOD_AGENT = 'vexel-agent';
export const AUTH_METHOD_SSO = 'vexel-sso';

/** Values of `data.code` when a single sign-on request fails. */
export const SSO_ERROR_CODES = [
  'SSO_IN_PROGRESS',
  'SSO_REQUEST_NOT_FOUND',
  'SSO_UNKNOWN_ORG',
  'SSO_NOT_AUTHENTICATED',
  'SSO_REFRESH_FAILED',
  'SSO_NO_ORGANIZATIONS',
] as const;
export type SsoErrorCode = (typeof SSO_ERROR_CODES)[number];

// Parameters of requests, as the agent defines them.
export interface CompactParams {
  sessionId: string;
  instructions?: string;
}
export interface FeedbackParams {
  sessionId: string;
  sentiment: 'positive' | 'negative';
  reason?: string;
}
export interface SetSessionTitleParams {
  sessionId: string;
  title: string;
}
export interface SetModelThinkingParams {
  sessionId: string;
  modelId: string;
  value: string;
}
