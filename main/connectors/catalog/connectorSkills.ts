// The skills that a connector brings. They lie in the harness's skills folder for as long as it is connected.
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

/** What goes for every system, and what goes for these. */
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

/** Also those of other systems, which a home folder that was moved here may hold. */
export function uninstallConnectorSkills(entry: SkillsOwner, skillsDir: string): string[] {
  const installed = skillNames(entry, OS_VARIANT_SUFFIX.values()).filter((name) =>
    existsSync(path.join(skillsDir, name)),
  );
  for (const name of installed) rmSync(path.join(skillsDir, name), { recursive: true });
  return installed;
}
