// The system prompt that explains the session's mode to the agent, or an empty string.
import type { SessionScope } from '@/shared/types/session';

/** `artifactDir` contains the files that the user sees next to a design session. The agent may work elsewhere. */
export const getSystemPrompt = (scope: SessionScope, artifactDir: string): string =>
  scope === 'design'
    ? `Next to this conversation, the user sees only the files in the folder "${artifactDir}". Save your designs there, ` +
      'using absolute paths. You can create HTML pages, images and Markdown notes. Put styles and scripts into the page ' +
      'itself, because they are not loaded from other files. Connect pages with ordinary links, because scripts cannot ' +
      'open them. Scripts have no storage and no network access. Forms are never submitted, so handle clicks on their ' +
      'buttons instead.'
    : '';
