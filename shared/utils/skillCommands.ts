// Slash commands that invoke a skill, and which of them the user never sees.
import type { AvailableCommand } from '../types/capabilities';

/** Begins the ids of the connectors' servers and the names of the skills that connectors install. */
export const CONNECTOR_PREFIX = '__vexel-tavrin-connector__';
/** Begins the names of the application's own skills. */
export const VEXEL_TAVRIN_SKILL_PREFIX = '__vexel-tavrin__';
export const SKILL_COMMAND_PREFIX = 'skill:';

export const isHiddenSkillName = (name: string): boolean =>
  name.startsWith(CONNECTOR_PREFIX) || name.startsWith(VEXEL_TAVRIN_SKILL_PREFIX);

export const isHiddenSkillCommand = (command: string): boolean =>
  isHiddenSkillName(command.startsWith(SKILL_COMMAND_PREFIX) ? command.slice(SKILL_COMMAND_PREFIX.length) : command);

export const onlyUserInvocableSkills = <S extends { name: string }>(skills: readonly S[]): S[] =>
  skills.filter(({ name }) => !isHiddenSkillName(name));

/** Those that the user may give. */
export const commandsOfSkills = (skills: readonly { name: string; description: string }[]): AvailableCommand[] =>
  onlyUserInvocableSkills(skills).map(({ name, description }) => ({ name: SKILL_COMMAND_PREFIX + name, description }));

/** What the agent offers of other skills, those of the project for instance, stays. */
export function replaceSkillCommands(
  commands: readonly AvailableCommand[],
  before: readonly AvailableCommand[],
  now: readonly AvailableCommand[],
): AvailableCommand[] {
  const replaced = new Set([...before, ...now].map(({ name }) => name));
  const others = commands.filter(({ name }) => !replaced.has(name));
  return [...others, ...now].sort((a, b) => a.name.localeCompare(b.name));
}
