// Locations of all files on disk: the path table, and the rules for its base folders.
import { isTestMode } from './build';

type Environment = Readonly<Record<string, string | undefined>>;

/** The absolute folders and files that all other locations are derived from. */
export interface BaseDirs {
  /** The application's own data. */
  dataDir: string;
  /** The agent's own settings. */
  cliConfigFile: string;
  /** The agent's configuration, session logs and skills. */
  harnessConfigDir: string;
}

/** `home` is the user's home directory. */
export function resolveBaseDirs(home: string, env: Environment): BaseDirs {
  const vexelConfigDir = joinPath(home, '.config', 'vexel');
  return {
    dataDir: env.VEXEL_DESKTOP_CONFIG_DIR || joinPath(vexelConfigDir, 'desktop'),
    cliConfigFile: (isTestMode(env) && env.VEXEL_CONFIG_PATH) || joinPath(vexelConfigDir, 'config.json'),
    harnessConfigDir: joinPath(vexelConfigDir, 'harness'),
  };
}

/** The agent's MCP servers. The file is only moved in automated runs, because the agent has a fixed location for it. */
export function resolveHarnessMcpConfigPath(home: string, env: Environment): string {
  const { dataDir, harnessConfigDir } = resolveBaseDirs(home, env);
  const isMoved = isTestMode(env) && env.VEXEL_DESKTOP_CONFIG_DIR;
  return joinPath(isMoved ? joinPath(dataDir, 'harness') : harnessConfigDir, 'mcp.json');
}

/** The named locations. Each one is a function, so that it always uses the current base folders. */
export function createPathTable(dirs: () => BaseDirs) {
  const inData = (...names: string[]) => joinPath(dirs().dataDir, ...names);
  const inHarness = (...names: string[]) => joinPath(dirs().harnessConfigDir, ...names);
  return {
    dataDir: () => inData(),
    logsDir: () => inData('logs'),
    heapSnapshotsDir: () => inData('heap-snapshots'),
    configFile: () => inData('config.json'),
    /** Also contains the user's API key. */
    cliConfigFile: () => dirs().cliConfigFile,
    harnessConfigDir: () => inHarness(),
    sessionsDir: () => inData('sessions'),
    projectsFile: () => inData('projects.json'),
    scheduledTasksFile: () => inData('scheduled-tasks.json'),
    worktreesDir: () => inData('worktrees'),
    artifactsDir: () => inData('artifacts'),
    attachmentsDir: () => inData('attachments'),
    uiStateFile: () => inData('ui-state.json'),
    unsentPromptsFile: () => inData('unsent-prompts.json'),
    /** Where the first versions stored conversations and tasks. Migrated once, then deleted. */
    conversationsDir: () => inData('conversations'),
    tasksDir: () => inData('tasks'),
    /** Where earlier versions stored connectors. They can be imported; the file is never written. */
    legacyConnectorsFile: () => inData('tavrin', 'connectors.json'),
    harnessSkillsDir: () => inHarness('skills'),
    /** Skills that the user added to this application, passed to the agent as an additional skills folder. */
    tavrinSkillsDir: () => inData('tavrin', 'skills'),
    harnessMetadataCacheFile: () => inHarness('mcp-cache.json'),
  };
}

export type PathTable = ReturnType<typeof createPathTable>;

/** The agent's session logs. */
export const harnessSessionsDir = (harnessConfigDir: string): string => joinPath(harnessConfigDir, 'sessions');

/** The folder for files that a design session creates. `projectId` may be empty. */
export function sessionArtifactDir(artifactsDir: string, projectId: string, sessionId: string): string {
  // An id may only name a single folder, so that it can't lead out of the artifacts folder.
  const names = [projectId, sessionId].filter((name) => name !== '' && !/[\\/]|^\.+$/.test(name));
  return joinPath(artifactsDir, ...names);
}

/** Joins path segments with the separator that the folder already uses. */
function joinPath(dir: string, ...names: string[]): string {
  const separator = /^([A-Za-z]:)?\\/.test(dir) ? '\\' : '/';
  return [dir.replace(/[\\/]+$/, ''), ...names].join(separator);
}
