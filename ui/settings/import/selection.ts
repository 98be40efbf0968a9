// What the user takes over out of a discovery: the rows to choose from, what is set up already, which skills clash, and
// the choice as the agent wants it.
import type { ImportDiscovery, ImportSelection } from '@/shared/acp/results';

export type ImportKind = keyof ImportSelection;

export interface ImportItem<Kind extends ImportKind = ImportKind> {
  key: string;
  name: string;
  sourceAppId: string;
  sourceAppName: string;
  detail: string;
  /** What the agent knows it by. */
  address: ImportSelection[Kind][number];
}

/** The groups' own boxes, and the items that were unticked one by one. An item that is not named is ticked. */
export interface ImportChoice {
  skills: boolean;
  mcpServers: boolean;
  items: Readonly<Record<string, boolean>>;
}

/** By the id of an application: only false leaves it out. */
export type ImportSources = Readonly<Record<string, boolean>>;

export interface AlreadySetUp {
  installedSkillNames: ReadonlySet<string>;
  configuredServerNames: ReadonlySet<string>;
}

export const NOTHING_SET_UP: AlreadySetUp = { installedSkillNames: new Set(), configuredServerNames: new Set() };

const MAX_SKILL_NAME = 64;

/** Skills whose names agree in this form would share one folder. */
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

/** Applications may read one folder in common: a skill there is one skill, and would otherwise clash with itself. */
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

/** By the name that they share, the skills of which only one can be taken over. */
export function skillCollisions(discovery: ImportDiscovery): Map<string, ImportItem[]> {
  const byName = new Map<string, ImportItem[]>();
  for (const item of skillItems(discovery)) {
    const name = toSkillName(item.name);
    byName.set(name, [...(byName.get(name) ?? []), item]);
  }
  // Names in other alphabets may leave nothing to compare.
  return new Map([...byName].filter(([name, items]) => name && items.length > 1));
}

/** The names for which the user has still to settle on one skill. */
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
