// The system prompt that explains the session's mode to the agent, or an empty string.
import type { SessionScope } from '@/shared/types/session';

/** `artifactDir` contains the files that the user sees next to a design session. The agent may work elsewhere. */
export const getSystemPrompt = (scope: SessionScope, artifactDir: string): string =>
  scope === 'design'
    ? `The user sees the files of the folder "${artifactDir}" beside this conversation, and nothing else that you ` +
      'write. Write what you design there, by its absolute path: HTML pages that hold their styles and scripts ' +
      'themselves, since none are loaded from other files, pictures beside them, and notes in Markdown. One page leads ' +
      'to another by an ordinary link: a script cannot open it. Scripts have no storage and no network there, and no ' +
      'form is ever submitted: let its button act when it is clicked.'
    : '';
