// What the agent is told about the mode of the application in which a session runs; empty for nothing.
import type { SessionScope } from '@/shared/types/session';

export const SCOPE_SYSTEM_PROMPTS: Readonly<Record<SessionScope, string>> = {
  chat: '',
  design:
    'The user sees the files of your working directory beside this conversation. Write what you design there: HTML ' +
    'pages that work when opened by themselves, their style sheets, and notes in Markdown.',
  code: '',
};
