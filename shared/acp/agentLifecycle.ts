// How the agent, in a terminal, tells of itself: each record (shared/types/agentStatus.ts) travels in its output as
// base64 between these two, which a terminal does not show.

export const OSC_PREFIX = '\x1b]777;vexel-agent-lifecycle;';
export const OSC_TERMINATOR = '\x07';

/** The agent's extension that writes the records, and the variable that tells it which session it writes for. */
export const LIFECYCLE_EXTENSION = 'agent-lifecycle';
export const LIFECYCLE_SESSION_VARIABLE = 'VEXEL_TAVRIN_SESSION_ID';
