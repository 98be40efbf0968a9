// How a command is written at the start of a prompt, and which commands match a partly typed one.
import type { AvailableCommand } from '@/shared/types/capabilities';
import { SKILL_COMMAND_PREFIX } from '@/shared/utils/skillCommands';
import type { TriggerMatch } from '../typeahead/triggerMatch';
import type { InlineObjectItem } from '../typeahead/useInlineObjectDropdown';

export type Commands = readonly AvailableCommand[];

/** A complete command token at the start of the text. */
export const COMMAND_TOKEN_REGEX = /^(?:\/|skill:)[\w:-]+(?!\S)/i;

export const isSkillQuery = (text: string): boolean => text.startsWith(SKILL_COMMAND_PREFIX);

const withoutSlash = (token: string): string => token.replace(/^\//, '');

export const findValidCommand = (token: string, commands: Commands): AvailableCommand | undefined =>
  commands.find(({ name }) => name === withoutSlash(token));

/** The token at the start of the text, if the caret is inside it. */
export function detectCommandFromText(text: string, caret: number): TriggerMatch | undefined {
  const token = /^(?:\/|skill:)\S*$/.exec(text.slice(0, caret))?.[0];
  return token === undefined ? undefined : { start: 0, end: caret, query: withoutSlash(token).toLowerCase() };
}

/** Keeps the order of the list, and returns each name only once. The query must be in lower case. */
export function filterCommands(commands: Commands, query: string): Commands {
  const prefix = isSkillQuery(query) ? SKILL_COMMAND_PREFIX : '';
  const wanted = query.slice(prefix.length);
  const found = new Map<string, AvailableCommand>();
  for (const command of commands) {
    const { name } = command;
    const matches = name.startsWith(prefix) && name.slice(prefix.length).toLowerCase().includes(wanted);
    if (matches && !found.has(name)) found.set(name, command);
  }
  return [...found.values()];
}

export const toCommandItem = (command: AvailableCommand): InlineObjectItem<AvailableCommand> => ({
  id: command.name,
  label: `/${command.name}`,
  description: command.description,
  object: command,
});
