// Keys of the pseudo-terminals. A session has one for the agent's own interface, and one for each shell in its work
// panel. Each key contains the session's id.

/** Followed by the session's id, a colon and the tab's id. Session ids contain no colons. */
const TERMINAL_PTY_KEY_PREFIX = 'term:';
const CLI_PTY_KEY_PREFIX = 'cli:';

export const cliPtyKey = (sessionId: string): string => `${CLI_PTY_KEY_PREFIX}${sessionId}`;
export const isCliPtyKey = (key: string): boolean => key.startsWith(CLI_PTY_KEY_PREFIX);
/** The session's id in a key for which `isCliPtyKey` is true. */
export const cliPtyKeySession = (key: string): string => key.slice(CLI_PTY_KEY_PREFIX.length);

export const terminalPtyKey = (sessionId: string, tabId: string): string =>
  `${TERMINAL_PTY_KEY_PREFIX}${sessionId}:${tabId}`;

/** Whether the key belongs to one of the session's shells. The agent's own interface doesn't count. */
export const ptyKeyOwnedBy = (key: string, sessionId: string): boolean => key.startsWith(terminalPtyKey(sessionId, ''));

export const interactivePtyKeyOwnedBy = (key: string, sessionId: string): boolean =>
  key === cliPtyKey(sessionId) || ptyKeyOwnedBy(key, sessionId);
