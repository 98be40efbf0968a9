// Where everything lies on disk: the path table, and the rules for the folders that it starts from.
import { isTestMode } from './build';

type Environment = Readonly<Record<string, string | undefined>>;

/** The folders that every other location is derived from, all absolute. */
export interface BaseDirs {
  /** The application's own data. */
  dataDir: string;
  /** The harness's own settings. */
  cliConfigFile: string;
  /** The harness's configuration, session logs and skills. */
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

/** The harness's MCP servers. Only an automated run moves the file: the harness knows no other place. */
export function resolveHarnessMcpConfigPath(home: string, env: Environment): string {
  const { dataDir, harnessConfigDir } = resolveBaseDirs(home, env);
  const isMoved = isTestMode(env) && env.VEXEL_DESKTOP_CONFIG_DIR;
  return joinPath(isMoved ? joinPath(dataDir, 'harness') : harnessConfigDir, 'mcp.json');
}

/** The named locations. Each is asked for when it is needed, so that it follows the folders of the moment. */
export function createPathTable(dirs: () => BaseDirs) {
  const inData = (...names: string[]) => joinPath(dirs().dataDir, ...names);
  const inHarness = (...names: string[]) => joinPath(dirs().harnessConfigDir, ...names);
  return {
    dataDir: () => inData(),
    logsDir: () => inData('logs'),
    heapSnapshotsDir: () => inData('heap-snapshots'),
    configFile: () => inData('config.json'),
    /** Also read for the user's API key. */
    cliConfigFile: () => dirs().cliConfigFile,
    harnessConfigDir: () => inHarness(),
    sessionsDir: () => inData('sessions'),
    projectsFile: () => inData('projects.json'),
    scheduledTasksFile: () => inData('scheduled-tasks.json'),
    worktreesDir: () => inData('worktrees'),
    artifactsDir: () => inData('artifacts'),
    attachmentsDir: () => inData('attachments'),
    uiStateFile: () => inData('ui-state.json'),
    /** Where the first versions kept conversations and tasks; read once, then gone. */
    conversationsDir: () => inData('conversations'),
    tasksDir: () => inData('tasks'),
    /** Where earlier versions kept connectors; offered for import, never written. */
    legacyConnectorsFile: () => inData('tavrin', 'connectors.json'),
    harnessSkillsDir: () => inHarness('skills'),
    /** The user's own skills for this application; the harness gets it as a further skills folder. */
    tavrinSkillsDir: () => inData('tavrin', 'skills'),
    harnessMetadataCacheFile: () => inHarness('mcp-cache.json'),
  };
}

export type PathTable = ReturnType<typeof createPathTable>;

/** The harness's session logs. */
export const harnessSessionsDir = (harnessConfigDir: string): string => joinPath(harnessConfigDir, 'sessions');

/** Where a design session writes what it makes. The project's id may be empty. */
export function sessionArtifactDir(artifactsDir: string, projectId: string, sessionId: string): string {
  // An id names one folder, never a way out of the artifacts.
  const names = [projectId, sessionId].filter((name) => name !== '' && !/[\\/]|^\.+$/.test(name));
  return joinPath(artifactsDir, ...names);
}

/** Joins with the separator that the absolute folder itself uses. */
function joinPath(dir: string, ...names: string[]): string {
  const separator = /^([A-Za-z]:)?\\/.test(dir) ? '\\' : '/';
  return [dir.replace(/[\\/]+$/, ''), ...names].join(separator);
}
