// The user's selection for an import: the available items, which of them are already set up, which skills have the same
// name, and the selection in the format that the agent expects.
import type { ImportDiscovery, ImportSelection } from '@/shared/acp/results';

export type ImportKind = keyof ImportSelection;

export interface ImportItem<Kind extends ImportKind = ImportKind> {
  key: string;
  name: string;
  sourceAppId: string;
  sourceAppName: string;
  detail: string;
  /** Identifies the item for the agent. */
  address: ImportSelection[Kind][number];
}

/**
 * Which checkboxes are selected: those of the two groups, and in `items` those that the user has changed. All other
 * items are selected.
 */
export interface ImportChoice {
  skills: boolean;
  mcpServers: boolean;
  items: Readonly<Record<string, boolean>>;
}

/** By application id. An application is only excluded if its value is false. */
export type ImportSources = Readonly<Record<string, boolean>>;

export interface AlreadySetUp {
  installedSkillNames: ReadonlySet<string>;
  configuredServerNames: ReadonlySet<string>;
}

export const NOTHING_SET_UP: AlreadySetUp = { installedSkillNames: new Set(), configuredServerNames: new Set() };

const MAX_SKILL_NAME = 64;

/** Skills whose names are equal in this form would be stored in the same folder. */
export const toSkillName = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9-]/g, '-')
    .replace(/-{2,}/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SKILL_NAME);

export function filterDiscovery({ apps }: ImportDiscovery, sources: ImportSources): ImportDiscovery {
  const isIncluded = ({ sourceAppId }: { sourceAppId: string }) => sources[sourceAppId] !== false;
  return {
    apps: apps.map((app) => ({
      ...app,
      skills: app.skills.filter(isIncluded),
      mcpServers: app.mcpServers.filter(isIncluded),
    })),
  };
}

/** Keeps one item per key. If applications share a folder, its skills must not collide with themselves. */
function onceEach<Item extends ImportItem>(items: Item[]): Item[] {
  const seen = new Set<string>();
  return items.filter(({ key }) => !seen.has(key) && seen.add(key));
}

const skillItems = ({ apps }: ImportDiscovery): ImportItem<'skills'>[] =>
  onceEach(
    apps
      .flatMap(({ skills }) => skills)
      .map(({ name, path, sourceAppId, sourceAppName }) => ({
        key: path,
        name,
        sourceAppId,
        sourceAppName,
        detail: '',
        address: { sourceAppId, path },
      })),
  );

const serverItems = ({ apps }: ImportDiscovery): ImportItem<'mcpServers'>[] =>
  onceEach(
    apps
      .flatMap(({ mcpServers }) => mcpServers)
      .map(({ name, url, command, sourceAppId, sourceAppName }) => ({
        key: `${sourceAppId}:${name}`,
        name,
        sourceAppId,
        sourceAppName,
        detail: url || command || '',
        address: { sourceAppId, name },
      })),
  );

export const flattenDiscovery = (discovery: ImportDiscovery, kind: ImportKind): ImportItem[] =>
  kind === 'skills' ? skillItems(discovery) : serverItems(discovery);

export const alreadySetUpFor = (alreadySetUp: AlreadySetUp, kind: ImportKind): ReadonlySet<string> =>
  kind === 'mcpServers' ? alreadySetUp.configuredServerNames : alreadySetUp.installedSkillNames;

export const isSetUp = (alreadySetUp: AlreadySetUp, kind: ImportKind, { name }: ImportItem): boolean =>
  alreadySetUpFor(alreadySetUp, kind).has(kind === 'skills' ? toSkillName(name) : name);

export const isItemSelected = (
  choice: ImportChoice,
  kind: ImportKind,
  item: ImportItem,
  alreadySetUp = NOTHING_SET_UP,
): boolean => choice[kind] && !isSetUp(alreadySetUp, kind, item) && choice.items[item.key] !== false;

export function buildApplySelection(
  discovery: ImportDiscovery,
  choice: ImportChoice,
  alreadySetUp: AlreadySetUp,
): ImportSelection {
  const isChosen = (kind: ImportKind) => (item: ImportItem) => isItemSelected(choice, kind, item, alreadySetUp);
  return {
    skills: skillItems(discovery)
      .filter(isChosen('skills'))
      .map(({ address }) => address),
    mcpServers: serverItems(discovery)
      .filter(isChosen('mcpServers'))
      .map(({ address }) => address),
  };
}

/** Returns the skills that have the same name, by that name. Only one of each can be imported. */
export function skillCollisions(discovery: ImportDiscovery): Map<string, ImportItem[]> {
  const byName = new Map<string, ImportItem[]>();
  for (const item of skillItems(discovery)) {
    const name = toSkillName(item.name);
    byName.set(name, [...(byName.get(name) ?? []), item]);
  }
  // Names in other alphabets may have no letters left to compare.
  return new Map([...byName].filter(([name, items]) => name && items.length > 1));
}

/** Returns the names for which more than one skill is still selected. */
export function unresolvedCollisions(
  discovery: ImportDiscovery,
  choice: ImportChoice,
  installedSkillNames: ReadonlySet<string>,
): string[] {
  const alreadySetUp = { ...NOTHING_SET_UP, installedSkillNames };
  return [...skillCollisions(discovery)]
    .filter(([, items]) => items.filter((item) => isItemSelected(choice, 'skills', item, alreadySetUp)).length > 1)
    .map(([name]) => name);
}

export const hasItems = ({ skills, mcpServers }: ImportDiscovery['apps'][number]): boolean =>
  skills.length + mcpServers.length > 0;

export function importableItemsExist(
  discovery: ImportDiscovery,
  installedSkillNames: ReadonlySet<string>,
  configuredServerNames: ReadonlySet<string>,
): boolean {
  const alreadySetUp = { installedSkillNames, configuredServerNames };
  return (['skills', 'mcpServers'] as const).some((kind) =>
    flattenDiscovery(discovery, kind).some((item) => !isSetUp(alreadySetUp, kind, item)),
  );
}
