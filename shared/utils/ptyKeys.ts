// Names of the pseudo-terminals. A session has one for the agent's own interface and one for each shell of its work
// panel; the name tells whose it is.

/** A session id has no colon, so the first one after the prefix ends it. */
const TERMINAL_PTY_KEY_PREFIX = 'term:';
const CLI_PTY_KEY_PREFIX = 'cli:';

export const cliPtyKey = (sessionId: string): string => `${CLI_PTY_KEY_PREFIX}${sessionId}`;
export const isCliPtyKey = (key: string): boolean => key.startsWith(CLI_PTY_KEY_PREFIX);
/** The session of a key for which `isCliPtyKey` holds. */
export const cliPtyKeySession = (key: string): string => key.slice(CLI_PTY_KEY_PREFIX.length);

export const terminalPtyKey = (sessionId: string, tabId: string): string =>
  `${TERMINAL_PTY_KEY_PREFIX}${sessionId}:${tabId}`;

/** Whether it is a shell of the session; its agent's interface is none. */
export const ptyKeyOwnedBy = (key: string, sessionId: string): boolean => key.startsWith(terminalPtyKey(sessionId, ''));

export const interactivePtyKeyOwnedBy = (key: string, sessionId: string): boolean =>
  key === cliPtyKey(sessionId) || ptyKeyOwnedBy(key, sessionId);
