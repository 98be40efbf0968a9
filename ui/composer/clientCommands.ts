// Commands that the application carries out itself. A draft that begins with one isn't sent to the agent.
export const COMPACT_COMMAND_TOKEN = '/compact';
const BUG_COMMAND_TOKEN = '/bug';

/** Returns the trimmed text after the token, or null if the draft doesn't begin with the token as a separate word. */
function textAfter(token: string, draft: string): string | null {
  const rest = draft.slice(token.length);
  return draft.startsWith(token) && /^(\s|$)/.test(rest) ? rest.trim() : null;
}

export const extractCompactInstructions = (draft: string): string | null => textAfter(COMPACT_COMMAND_TOKEN, draft);

export const extractBugReportText = (draft: string): string | null => textAfter(BUG_COMMAND_TOKEN, draft);
