// The scripted agent: a test double of the agent program, for tests, the bench and the demo. See the README.
import { parseArgs } from 'node:util';
import { LIFECYCLE_EXTENSION } from '@/shared/acp/agentLifecycle';
import { Agent, AGENT_VERSION } from './agent';
import { passGate } from './gate';
import { endWithClient, ignoreSigterm } from './process';
import { readScript, record } from './script';
import { TerminalInterface } from './terminal';

function fail(message: string): never {
  console.error(message);
  process.exit(2);
}

/** Rejects unknown flags as the real program does, so that tests notice a wrong command line. */
function readCommandLine() {
  try {
    return parseArgs({
      allowPositionals: true,
      options: {
        version: { type: 'boolean' },
        mode: { type: 'string' },
        'enable-experimental-features': { type: 'boolean' },
        'additional-skill-paths': { type: 'string', multiple: true },
        // Options of the terminal interface.
        resume: { type: 'string' },
        model: { type: 'string' },
        plan: { type: 'boolean' },
        auto: { type: 'boolean' },
        yolo: { type: 'boolean' },
        'append-system-prompt': { type: 'string' },
        extension: { type: 'string', multiple: true },
        // An option of `mcp forget-grant`.
        json: { type: 'boolean' },
      },
    });
  } catch (error) {
    return fail(error instanceof Error ? error.message : String(error));
  }
}

const { values: options, positionals } = readCommandLine();
if (options.version) {
  console.log(AGENT_VERSION);
  process.exit();
}
const { PATH, VEXEL_NO_UPDATE_CHECK } = process.env;
const recordStart = () =>
  record({ event: 'start', argv: process.argv.slice(2), cwd: process.cwd(), env: { PATH, VEXEL_NO_UPDATE_CHECK } });

const [group, verb, serverId] = positionals;
if (options.json && positionals.length === 3 && group === 'mcp' && verb === 'forget-grant' && serverId) {
  recordStart();
  const { forgetGrant } = await import('./mcp/forgetGrant');
  process.exit(await forgetGrant(serverId));
}
const isInTerminal = options.mode === undefined && process.stdin.isTTY;
if (options.mode !== 'acp' && !isInTerminal) fail('Start the scripted agent in a terminal, or with --mode acp');
if (positionals.length > (isInTerminal ? 1 : 0)) fail(`Too many arguments: ${positionals.join(' ')}`);

const script = readScript();
recordStart();
if (script.ignoreSigterm) ignoreSigterm();
if (script.startGate) await passGate(script.startGate);
if (script.exitAtStart !== undefined) process.exit(script.exitAtStart);
if (isInTerminal) {
  await new TerminalInterface({
    resume: options.resume,
    prompt: positionals[0],
    model: options.model,
    mode: (['plan', 'auto', 'yolo'] as const).find((mode) => options[mode]),
    systemPrompt: options['append-system-prompt'],
    reports: options.extension?.some((path) => path.endsWith(LIFECYCLE_EXTENSION)) ?? false,
  }).start();
} else {
  endWithClient();
  new Agent(options['additional-skill-paths'] ?? []);
}
