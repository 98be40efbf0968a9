// Slash commands that invoke skills, and the skills that are hidden from the user.
import type { AvailableCommand } from '../types/capabilities';

/** Prefix of the ids of connector servers, and of the names of skills that connectors install. */
export const CONNECTOR_PREFIX = '__vexel-tavrin-connector__';
/** Prefix of the names of the application's own skills. */
export const VEXEL_TAVRIN_SKILL_PREFIX = '__vexel-tavrin__';
export const SKILL_COMMAND_PREFIX = 'skill:';

export const isHiddenSkillName = (name: string): boolean =>
  name.startsWith(CONNECTOR_PREFIX) || name.startsWith(VEXEL_TAVRIN_SKILL_PREFIX);

export const isHiddenSkillCommand = (command: string): boolean =>
  isHiddenSkillName(command.startsWith(SKILL_COMMAND_PREFIX) ? command.slice(SKILL_COMMAND_PREFIX.length) : command);

export const onlyUserInvocableSkills = <S extends { name: string }>(skills: readonly S[]): S[] =>
  skills.filter(({ name }) => !isHiddenSkillName(name));

/** The commands that the user can enter. */
export const commandsOfSkills = (skills: readonly { name: string; description: string }[]): AvailableCommand[] =>
  onlyUserInvocableSkills(skills).map(({ name, description }) => ({ name: SKILL_COMMAND_PREFIX + name, description }));

/**
 * Updates the commands for installed skills. Commands for other skills that the agent offers, such as those of the
 * project, are kept.
 */
export function replaceSkillCommands(
  commands: readonly AvailableCommand[],
  before: readonly AvailableCommand[],
  now: readonly AvailableCommand[],
): AvailableCommand[] {
  const replaced = new Set([...before, ...now].map(({ name }) => name));
  const others = commands.filter(({ name }) => !replaced.has(name));
  return [...others, ...now].sort((a, b) => a.name.localeCompare(b.name));
}
