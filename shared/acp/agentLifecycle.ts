// How an agent in a terminal reports its status: it writes each record (shared/types/agentStatus.ts) to the terminal's
// output as base64, in an escape sequence that terminals don't display.

export const OSC_PREFIX = '\x1b]777;vexel-agent-lifecycle;';
export const OSC_TERMINATOR = '\x07';

/** The agent's extension that writes the records, and the environment variable that contains the session's id. */
export const LIFECYCLE_EXTENSION = 'agent-lifecycle';
export const LIFECYCLE_SESSION_VARIABLE = 'VEXEL_TAVRIN_SESSION_ID';
