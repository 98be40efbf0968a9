// Runs the measurements and prints a table. Arguments select the measurements whose names contain one of them: `npm run
// bench -- typing 'opening a'`.
import { setTimeout as delay } from 'node:timers/promises';
import { benchBridge } from './bridge';
import { benchSwitching, benchTyping } from './conversations';
import { benchLineDiff } from './diff';
import { benchAddingServer, benchListingServers } from './mcpServers';
import { type Measurement, removeFolders, TABLE_HEAD, tableRow } from './measurement';
import { benchOrgConnectors } from './orgConnectors';
import { benchChanges, benchOpeningFile } from './panel';
import { benchOpeningPdf } from './pdf';
import { benchRemoteFlood, benchRemoteWorktree } from './remote';
import { benchReportingFlood, benchReportingStart } from './reports';
import { benchFileSearch } from './search';
import { benchSessionSearch } from './sessionSearch';
import { benchHarnessLogParse, benchSessionIndex } from './sessions';
import { benchSettings } from './settings';
import { benchSidebar } from './sidebar';
import { benchSavingSkill } from './skills';
import { benchFullStart, benchIdle, benchSlowPeers, benchStart, benchStartWithSessions } from './start';
import { benchChunks, benchDiagrams, benchFlood, benchGrowth, SHAPE_BENCHES } from './streaming';
import { benchSubagent } from './subagents';
import { benchSortingTable } from './tables';
import { benchRunningTask } from './tasks';
import { benchInterrupting, benchTerminalOutput } from './terminals';
import { benchUpdate } from './updates';
import { benchBesideView, benchViewInput } from './views';
import { benchWaiting } from './waiting';
import { endWindows } from './windows';
import { benchWorktrees } from './worktrees';

const BENCHES: Record<string, () => Promise<Measurement | Measurement[]>> = {
  start: benchStart,
  'start, reporting': benchReportingStart,
  'start with slow peers': benchSlowPeers,
  'start with tasks, skills and connectors': benchFullStart,
  'start with sessions': benchStartWithSessions,
  idle: benchIdle,
  waiting: benchWaiting,
  bridge: benchBridge,
  'streaming chunks': benchChunks,
  'streaming a flood': benchFlood,
  'streaming a flood, reporting': benchReportingFlood,
  'streaming a long reply': benchGrowth,
  'streaming below diagrams': benchDiagrams,
  ...SHAPE_BENCHES,
  'following a subagent': benchSubagent,
  typing: benchTyping,
  switching: benchSwitching,
  'opening the settings': benchSettings,
  'opening the sessions': benchSidebar,
  'opening a pdf': benchOpeningPdf,
  'opening the changes': benchChanges,
  'opening a file': benchOpeningFile,
  'sorting a table': benchSortingTable,
  'output in a terminal': benchTerminalOutput,
  'interrupting in a terminal': benchInterrupting,
  'using an embedded view': benchViewInput,
  'streaming beside an embedded view': benchBesideView,
  'adding an mcp server': benchAddingServer,
  'listing mcp servers': benchListingServers,
  "listing an organization's connectors": benchOrgConnectors,
  'saving a skill': benchSavingSkill,
  'running a task': benchRunningTask,
  'searching files': benchFileSearch,
  'searching conversations': benchSessionSearch,
  'making a worktree': benchWorktrees,
  'streaming a flood from a remote workspace': benchRemoteFlood,
  'making a remote worktree': benchRemoteWorktree,
  'fetching an update': benchUpdate,
  'comparing two texts': benchLineDiff,
  'reading a log': benchHarnessLogParse,
  'reading the session index': benchSessionIndex,
};

/** Far more than any measurement needs. */
const TIME_LIMIT_MS = 150_000;

async function cleanUp(): Promise<void> {
  await endWindows();
  removeFolders();
}

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void cleanUp().finally(() => process.exit(1)));
}

const wanted = process.argv.slice(2).map((part) => part.toLowerCase());
const unknown = wanted.filter((part) => !Object.keys(BENCHES).some((name) => name.includes(part)));
if (unknown.length > 0) {
  console.error(`Nothing is called "${unknown.join('" or "')}". There are:\n  ${Object.keys(BENCHES).join('\n  ')}`);
  process.exit(1);
}
const chosen = Object.entries(BENCHES).filter(([name]) => !wanted.length || wanted.some((part) => name.includes(part)));

const startedAt = performance.now();
console.log(TABLE_HEAD);
for (const [name, bench] of chosen) {
  const late = delay(TIME_LIMIT_MS, undefined, { ref: false }).then(() => Promise.reject(new Error('took too long')));
  try {
    for (const measurement of [await Promise.race([bench(), late])].flat()) console.log(tableRow(measurement));
  } catch (error) {
    console.log(`${name} failed:`, error);
    process.exitCode = 1;
    await cleanUp();
  }
}
console.log(`Measured in ${((performance.now() - startedAt) / 60_000).toFixed(1)} min`);
process.exit();
