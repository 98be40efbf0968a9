// The scripted agent: a stand-in for the agent program, for tests, the bench and the demo. See the README.
import { parseArgs } from 'node:util';
import { Agent, AGENT_VERSION } from './agent';
import { passGate } from './gate';
import { endWithClient, ignoreSigterm } from './process';
import { readScript, record } from './script';

function fail(message: string): never {
  console.error(message);
  process.exit(2);
}

/** The real program refuses flags that it doesn't know, so a wrong command line shows here too. */
function readCommandLine() {
  try {
    return parseArgs({
      options: {
        version: { type: 'boolean' },
        mode: { type: 'string' },
        'enable-experimental-features': { type: 'boolean' },
        'additional-skill-paths': { type: 'string', multiple: true },
      },
    }).values;
  } catch (error) {
    return fail(error instanceof Error ? error.message : String(error));
  }
}

const options = readCommandLine();
if (options.version) {
  console.log(AGENT_VERSION);
  process.exit();
}
if (options.mode !== 'acp') fail('The scripted agent only speaks the protocol: start it with --mode acp');

const script = readScript();
const { PATH, VEXEL_NO_UPDATE_CHECK } = process.env;
record({ event: 'start', argv: process.argv.slice(2), cwd: process.cwd(), env: { PATH, VEXEL_NO_UPDATE_CHECK } });
if (script.ignoreSigterm) ignoreSigterm();
if (script.startGate) await passGate(script.startGate);
if (script.exitAtStart !== undefined) process.exit(script.exitAtStart);
endWithClient();
new Agent(options['additional-skill-paths'] ?? []);
