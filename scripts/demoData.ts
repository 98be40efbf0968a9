// Creates the data of a new demo, so that there is something to try. Existing files are not changed.
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { errorMessage } from '@/main/core/errors';
import { GitService } from '@/main/workspace/git/gitService';
import { WorktreeService } from '@/main/workspace/worktrees/worktreeService';
import { createPathTable, harnessSessionsDir, type PathTable, resolveBaseDirs } from '@/shared/constants/paths';
import type { DesktopConfigPatch } from '@/shared/types/config';
import type { Project } from '@/shared/types/project';
import type { UiState } from '@/shared/types/uiState';
import { fileTabId } from '@/ui/foundation/panel/workTabs';
import { earlierConversations, type LoggedConversation, logOf } from './demoLogs';
import { oldChats } from './demoOldSessions';
import {
  chatSessions,
  codeSessions,
  CRANE_FIGURES,
  CRANES_PAGE,
  CRANES_SESSION,
  DELIVERY,
  type DemoSession,
  textsOf,
  WORKTREE,
} from './demoSessions';

/** The text of each file, by its path. */
type Files = Record<string, string>;

const SAMPLES = fileURLToPath(new URL('../test/fixtures/samples', import.meta.url));

/** Creates more rows than a table shows at once. */
function berths(count: number): string {
  const rows = Array.from({ length: count }, (_, index) => {
    const fee = ((index * 7919) % 90_000) / 10 + 40;
    return `B${index + 1},"$${fee.toLocaleString('en-US', { minimumFractionDigits: 2 })}",${index % 3 ? 'taken' : 'free'}`;
  });
  return ['Berth,Fee,State', ...rows, ''].join('\n');
}

/** Files to mention with "@". The last three are ignored and never offered. */
const HOME_FILES = {
  'notes/Ideas for spring.md': '# Ideas for spring\n\n- A shed for the bicycles\n- Beans along the fence\n',
  'notes/reading list.txt': 'The Long Harbor\nA Field Guide to Lanterns\n',
  'src/config.ts': 'const retries = 3;\nexport { retries };\n',
  'src/loader.ts': "import { retries } from './config';\n\nexport const attempts = retries + 1;\n",
  'budget.csv': 'item,amount\nseeds,12\ntimber,340\n',
  'harbour/berths.csv': berths(2500),
  [CRANE_FIGURES.path]: CRANE_FIGURES.text,
  'harbour/summary.md': `# The harbour

This page sums up the [full report](report.docx). Start with the [reading list](../notes/reading%20list.txt#top),
or look at \`harbour/berths.csv\`.

| Crane | Lifts | Idle |
|---|---|---|
| North | 1,204 | 12% |
| South | 987 | 9% |
| Old | 86 | 71% |

\`\`\`mermaid
flowchart LR
  ship --> crane --> shed --> lorry
\`\`\`

![The water at dusk](gradient.png)

![The quay before the storm](lost.png)
`,
  '.gitignore': 'private/\n',
  'private/diary.md': 'Ignored by .gitignore.\n',
  'node_modules/left-out/index.js': '',
};

const skill = (name: string, description: string) =>
  `---\nname: ${name}\ndescription: ${description}\n---\n\n${description}.\n`;

/** Skills to add in the settings. One of the team's skills contains a link, and the last two files aren't valid. */
const SKILL_FILES = {
  'meeting notes.md': skill('meeting-notes', 'Turns meeting notes into tasks'),
  'team/README.md': '# The team’s skills\n\nAdd this whole folder.\n',
  'team/release-notes/SKILL.md': skill('release-notes', 'Lists what has changed since the last release'),
  'team/weekly-report/SKILL.md': skill('weekly-report', 'Summarises the week, with figures'),
  'team/weekly-report/figures.csv': 'week,lifts\n1,1204\n',
  'team/linked/SKILL.md': skill('linked', 'Contains a link, so it is refused'),
  'without a name/SKILL.md': '---\ndescription: Nobody can call it\n---\n',
  'just text.md': 'Not a skill, just text.\n',
};

/** A project with all types of changes. `/script change files` makes more. */
const PROJECT_FILES: Files = {
  '.gitignore': 'node_modules/\n.env\n',
  'README.md': '# Shop\n\nWhat the cart costs, and why.\n',
  'src/cart.ts': `import { round } from './money';

export interface Cart {
  items: { price: number; count: number }[];
}

/** In cents. */
export function total(cart: Cart): number {
  const sum = round(cart.items.reduce((all, { price, count }) => all + price * count, 0));
  return sum;
}
`,
  [DELIVERY.path]: DELIVERY.text,
  'src/money.ts': 'export const round = (cents: number): number => Math.round(cents);\n',
  'src/legacy/receipt.ts': 'export const receipt = (total: number): string => `Total: ${total}`;\n',
  'docs/notes.md': '# Notes\n\n- Prices are in cents.\n- Nobody rounds twice.\n',
  'docs/vouchers.md': '# Gift cards\n\nThey are worth €5 to €200, for three years.\n',
  'docs/checkout.md': '# Checkout\n\nThe cart is frozen before it is paid for.\n',
};

/** Git ignores these files, and a session's worktree contains links to them. */
const DEPENDENCIES = { 'node_modules/rounding/index.js': 'export default Math.round;\n', '.env': 'SHOP_PORT=4000\n' };

const REMOTE = 'git@example.invalid:team/shop.git';

const project = (id: string, name: string, folderPath: string): Project => ({
  id,
  name,
  repository: '',
  folderPath,
  createdAt: 0,
  updatedAt: 0,
});

/** Creates a repository with one commit, and a folder that can be its origin. Returns functions for further changes. */
function beginProject(folder: string, origin: string, files: Files) {
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Demo', '-c', 'user.email=demo@example.invalid', ...args], {
      cwd: folder,
      stdio: 'ignore',
    });
  const write = (changed: Files) => {
    for (const [name, text] of Object.entries(changed)) {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      writeFileSync(join(folder, name), text);
    }
  };
  write(files);
  rmSync(origin, { recursive: true, force: true });
  git('init', '--initial-branch=main');
  git('add', '.');
  git('commit', '--no-gpg-sign', '--message=The beginning');
  git('clone', '--bare', folder, origin);
  return { git, write };
}

/** The origin is a local folder, which the double of the remote workspaces can clone too. */
function makeRemoteProject(folder: string, origin: string): void {
  const { git, write } = beginProject(folder, origin, {
    'README.md': '# Tides\n\nWhen the water is high.\n',
    // The agent ignores this file until the user trusts the project.
    '.vexel/skills/next-tide/SKILL.md': skill('next-tide', 'Finds the time of the next high tide'),
  });
  git('remote', 'add', 'origin', origin);
  git('checkout', '-b', 'feature');
  write({ 'moon.md': 'The moon pulls.\n' });
  git('add', '.');
  git('commit', '--no-gpg-sign', '--message=The moon');
  git('push', '--set-upstream', 'origin', 'feature');
  git('checkout', 'main');
  git('fetch', 'origin');
  git('remote', 'set-head', 'origin', 'main');
  git('branch', '--set-upstream-to=origin/main', 'main');
}

/** Creates a branch with its own commit, staged changes and unstaged changes. */
function makeProject(folder: string, origin: string): void {
  const { git, write } = beginProject(folder, origin, PROJECT_FILES);
  git('remote', 'add', 'origin', REMOTE);
  git('config', `url.${origin}.insteadOf`, REMOTE);
  git('fetch', 'origin');
  git('remote', 'set-head', 'origin', 'main');
  git('branch', '--set-upstream-to=origin/main', 'main');

  const commit = (file: string, line: string, message: string) => {
    write({ [file]: `${PROJECT_FILES[file]}\n${line}\n` });
    git('commit', '--no-gpg-sign', '--all', `--message=${message}`);
  };
  // One branch is behind its remote branch, one exists only remotely, and one is ahead.
  git('checkout', '-b', 'discounts');
  commit('README.md', 'Every tenth cart is cheaper.', 'Discounts');
  git('push', 'origin', 'discounts:receipts');
  git('push', '--set-upstream', 'origin', 'discounts');
  git('reset', '--hard', 'main');
  git('checkout', '-b', 'gift-cards', 'main');
  git('push', '--set-upstream', 'origin', 'gift-cards');
  commit('docs/checkout.md', 'A gift card is taken off last.', 'How gift cards are taken off');
  renameSync(join(folder, 'docs/notes.md'), join(folder, 'docs/decisions.md'));
  git('add', '--all');
  write({
    'README.md': `${PROJECT_FILES['README.md']}\nGift cards are on their way.\n`,
    'docs/prices at the café.txt': 'espresso 220\ntea 180\n',
    ...DEPENDENCIES,
  });
}

/** Creates the folder under a temporary name, so that an interrupted start never leaves an incomplete one. */
function provideFolder(folder: string, fill: (folder: string) => void): void {
  if (existsSync(folder)) return;
  const unfinished = `${folder}.unfinished`;
  rmSync(unfinished, { recursive: true, force: true });
  fill(unfinished);
  renameSync(unfinished, folder);
}

function provideProjects(home: string, paths: PathTable): void {
  if (existsSync(paths.projectsFile())) return;
  const [shop, tides] = [join(home, 'shop'), join(home, 'tides')];
  provideFolder(shop, (folder) => makeProject(folder, join(home, '../shop.git')));
  provideFolder(tides, (folder) => makeRemoteProject(folder, join(home, '../tides.git')));
  const projects = [project('shop', 'Shop', shop), project('tides', 'Tides', tides)];
  provideJson(paths.projectsFile(), { version: 2, projects });
}

function provideSkills(folder: string): void {
  for (const [name, text] of Object.entries(SKILL_FILES)) provide(join(folder, name), text);
  const link = join(folder, 'team/linked/to the notes');
  try {
    symlinkSync('../../meeting notes.md', link);
  } catch {
    // The link already exists, or this system doesn't allow creating one.
  }
}

/** Creates the sessions in the project "Shop", and the git worktree of one of them. */
async function shopSessions(home: string, paths: PathTable): Promise<DemoSession[]> {
  const shop = join(home, 'shop');
  const worktrees = new WorktreeService({ worktreesRoot: paths.worktreesDir(), gitService: new GitService() });
  const { worktreePath } = await worktrees.ensureTaskWorktree({ ...WORKTREE, repoPath: shop });
  return codeSessions('shop', shop, worktreePath);
}

/** Makes the changes that the agent reports in the session. */
function makeChanges({ cwd, messages }: DemoSession): void {
  for (const message of messages)
    if (message.role === 'tool')
      for (const { path, newText } of message.diffs ?? []) writeFileSync(join(cwd, path), newText);
}

/** Opens one session in each mode. */
function provideFirstScreen(paths: PathTable, chats: DemoSession[]): void {
  const { path } = CRANES_PAGE;
  const page = { id: fileTabId(path), kind: 'file', path } as const;
  provideJson(paths.uiStateFile(), {
    chatWorkPanelTabs: { [CRANES_SESSION]: { instances: [page], activeTabId: page.id, collapsed: false } },
    // These notices would cover the conversation.
    codeAutoModelTooltipDismissed: true,
    memoryNoticeShown: true,
  } satisfies Partial<UiState>);
  // Two columns would be too narrow for code.
  provideJson(paths.configFile(), {
    preferences: { code: { defaultDiffView: 'inline' } },
  } satisfies DesktopConfigPatch);
  provideJson(join(paths.dataDir(), '../state.json'), {
    'vexel.openTabs': { chat: chats.map(({ id }) => id), code: [WORKTREE.taskId] },
    'vexel.activeTab': { chat: CRANES_SESSION, code: WORKTREE.taskId },
  });
}

interface OlderServers {
  referenceServer?: { command: string; args: string[] };
  mcpOrigin?: string;
}

/** The connectors file of older versions. The settings offer to import its servers. */
const olderConnectors = ({ referenceServer, mcpOrigin }: OlderServers) => ({
  'older-local': { type: 'mcp-stdio', ...referenceServer, env: { OLD_SECRET: 'never-imported' }, color: 'green' },
  'older-remote': { type: 'mcp-http', url: `${mcpOrigin}/open`, headers: { 'X-Team': 'never-imported' } },
});

function provide(file: string, content: string | Buffer): void {
  if (existsSync(file)) return;
  mkdirSync(dirname(file), { recursive: true });
  // On a full disk, writing creates an empty file, which the next start would keep.
  writeFileSync(`${file}.unfinished`, content);
  renameSync(`${file}.unfinished`, file);
}

const provideJson = (file: string, content: unknown) => provide(file, JSON.stringify(content, null, 2));

/** Fills the folders of a new demo. In an existing one, it only adds what is missing, except sessions. */
export async function provideDemoData({
  home,
  dataDir,
  ...servers
}: { home: string; dataDir: string } & OlderServers): Promise<void> {
  const paths = createPathTable(() => resolveBaseDirs(home, { VEXEL_DESKTOP_CONFIG_DIR: dataDir }));
  const provideLog = (conversation: LoggedConversation) => {
    const { name, text } = logOf(conversation);
    provide(join(harnessSessionsDir(paths.harnessConfigDir()), name), text);
  };
  const isNew = !existsSync(paths.sessionsDir());
  let inShop: DemoSession[] = [];
  try {
    provideProjects(home, paths);
    if (isNew) inShop = await shopSessions(home, paths);
  } catch (error) {
    console.warn(`The demo has no project, because git failed: ${errorMessage(error)}`);
  }
  for (const [name, text] of Object.entries(HOME_FILES)) provide(join(home, name), text);
  for (const name of readdirSync(SAMPLES)) provide(join(home, 'harbour', name), readFileSync(join(SAMPLES, name)));
  // Skips the onboarding, so that a conversation can start immediately.
  provideJson(paths.cliConfigFile(), { onboarding: { tavrinOnboardingSeenAt: '2026-01-01T00:00:00.000Z' } });
  provideSkills(join(home, 'skills to add'));
  earlierConversations(home).forEach(provideLog);
  provideJson(paths.legacyConnectorsFile(), olderConnectors(servers));
  if (!isNew) return;

  const oldSessions = oldChats(readFileSync(join(SAMPLES, 'gradient.png')));
  for (const [name, content] of Object.entries(oldSessions)) provideJson(join(dataDir, name), content);
  const chats = chatSessions(home);
  for (const session of [...chats, ...inShop]) {
    makeChanges(session);
    provideLog({ ...session, id: session.acpSessionId, messages: textsOf(session) });
  }
  provideFirstScreen(paths, chats);
  // This folder marks the demo as complete.
  provideFolder(paths.sessionsDir(), (folder) => {
    for (const session of [...chats, ...inShop]) provideJson(join(folder, `${session.id}.json`), session);
  });
}
