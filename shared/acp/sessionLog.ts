// Types of the "custom" lines in the agent's session logs.

export const MULTI_MODEL_ENABLED = 'multi_model_enabled';
export const PERMISSION_MODE_RECORD = 'permission_mode';
export const ROUTED_MODEL_RESOLUTION = 'vexel_routed_model_resolution';
export const VEXEL_ARTIFACTS = 'vexel-artifacts';
export const SUBAGENT_RECORD_TYPE = 'vexel-subagent-record';
export const FEEDBACK_SUMMARY = 'feedback-summary';
export const TURN_ERROR_CLASSIFICATION = 'vexel_error_classification';
export const BASH_BACKGROUND_SETTLE = 'bash-background-settle';
/** Marks the log of a subagent's session. */
export const VEXEL_SUBAGENT_SESSION_EVENT = 'vexel-subagent-session';
