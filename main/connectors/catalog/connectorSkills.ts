// Installs a connector's skills in the agent's skills folder, and removes them when the connector is disconnected.
import { cpSync, existsSync, rmSync } from 'node:fs';
import path from 'node:path';
import { resolveConnectorSkillsDir } from '@/main/sessionProvider/process/harnessLaunch';
import { connectorId } from '@/shared/mcp/servers';
import type { ConnectorCatalogEntry } from './catalog';

type SkillsOwner = Pick<ConnectorCatalogEntry, 'id' | 'skillsBundle'>;

const OS_VARIANT_SUFFIX = new Map<string, string>([
  ['darwin', 'macos'],
  ['win32', 'windows'],
  ['linux', 'linux'],
]);

/**
 * Returns the names of a connector's skills: one skill for all operating systems, and a variant for each given system.
 */
function skillNames({ id, skillsBundle }: SkillsOwner, systems: Iterable<string | undefined>): string[] {
  if (!skillsBundle) return [];
  const base = connectorId(id);
  return [base, ...[...systems].flatMap((system) => (system ? [`${base}-${system}`] : []))];
}

export const connectorSkillNames = (entry: SkillsOwner, platform: string = process.platform): string[] =>
  skillNames(entry, [OS_VARIANT_SUFFIX.get(platform)]);

export function installConnectorSkills(entry: SkillsOwner, skillsDir: string): string[] {
  if (!entry.skillsBundle) return [];
  const names = connectorSkillNames(entry);
  const bundleDir = resolveConnectorSkillsDir(entry.skillsBundle);
  for (const name of names) {
    const source = path.join(bundleDir, name);
    if (!existsSync(source)) throw new Error(`${entry.id} skill "${name}" is not staged in ${bundleDir}`);
    const target = path.join(skillsDir, name);
    rmSync(target, { recursive: true, force: true });
    cpSync(source, target, { recursive: true });
  }
  return names;
}

/** Also removes skills for other operating systems, which can exist if the home folder comes from another machine. */
export function uninstallConnectorSkills(entry: SkillsOwner, skillsDir: string): string[] {
  const installed = skillNames(entry, OS_VARIANT_SUFFIX.values()).filter((name) =>
    existsSync(path.join(skillsDir, name)),
  );
  for (const name of installed) rmSync(path.join(skillsDir, name), { recursive: true });
  return installed;
}
