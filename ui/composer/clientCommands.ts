// Commands that the application carries out itself: a draft that begins with one does not go to the agent.
export const COMPACT_COMMAND_TOKEN = '/compact';
const BUG_COMMAND_TOKEN = '/bug';

/** What follows the token, trimmed; null for a draft that does not begin with it as a word of its own. */
function textAfter(token: string, draft: string): string | null {
  const rest = draft.slice(token.length);
  return draft.startsWith(token) && /^(\s|$)/.test(rest) ? rest.trim() : null;
}

export const extractCompactInstructions = (draft: string): string | null => textAfter(COMPACT_COMMAND_TOKEN, draft);

export const extractBugReportText = (draft: string): string | null => textAfter(BUG_COMMAND_TOKEN, draft);
