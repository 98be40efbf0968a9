// The scenes of the scripted agent, and how a prompt chooses one.
import { createHash } from 'node:crypto';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mkdirSync, writeFileSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { PERMISSION_MODE_OPTION_ID } from '@/shared/acp/configOptions';
import { ACP_AUTH_ERROR_CODE, SESSION_UPDATE } from '@/shared/acp/protocol';
import { BASH_BACKGROUND_SETTLE, ROUTED_MODEL_RESOLUTION, TURN_ERROR_CLASSIFICATION, VEXEL_ARTIFACTS } from '@/shared/acp/sessionLog';
import {
  EXT_AGENT_ACTIVITY_NOTIFICATION, EXT_BACKGROUND_RUN_END_NOTIFICATION, EXT_BACKGROUND_RUN_START_NOTIFICATION,
  EXT_QUEUE_DROPPED_NOTIFICATION, EXT_ROUTED_MODEL_NOTIFICATION,
} from '@/shared/acp/vendor';
import { ignoreSigterm } from './process';
import { RpcError, type Params } from './rpc';
import { playSteps, type Step } from './steps';
import { subagent } from './subagent';
import { markdown, tokens } from './texts';
import { Turn, TurnEnd, type ToolCall } from './turn';
import { compact } from './vendorRequests';

type Scene = (turn: Turn) => Promise<void>;
interface Scenario { about: string; play(turn: Turn, args: string[]): Promise<void> }

const number = (text: string | undefined, fallback: number) => (text === undefined || !Number.isFinite(Number(text)) ? fallback : Number(text));

const todo = (content: string, status: string, id: number) => ({ id, content, status });

async function setTodos(turn: Turn, name: string, input: Params, todos: Params[]): Promise<void> {
  const details = { schemaVersion: 1, scope: { kind: 'global' }, todos };
  await turn.tool({ name, kind: 'other', input }, async () => {
    await turn.wait(150);
    return { text: `${todos.length} tasks`, details };
  });
}

/** Work that the agent starts by itself, without a prompt. */
function beginRun(turn: Turn, reason: string | undefined, scene: Scene): void {
  const run = new Turn(turn.agent, turn.session, []);
  run.vendor(EXT_BACKGROUND_RUN_START_NOTIFICATION, reason ? { reason } : {});
  void turn.agent.play(run, scene).then((stopReason) => run.vendor(EXT_BACKGROUND_RUN_END_NOTIFICATION, { stopReason }));
}

/** The session is free again once its turn has been answered; only then may the agent begin a run. */
async function afterTurn(turn: Turn, ms: number): Promise<void> {
  do await new Promise((done) => setTimeout(done, ms));
  while (turn.session.turn);
}

function describeBlock(block: Params): string {
  const { type, text, data, mimeType, uri } = block;
  if (type === 'text') return `text of ${String(text).length} characters`;
  if (type === 'image') {
    const bytes = Buffer.from(String(data), 'base64');
    return `${String(mimeType)} of ${bytes.length} bytes, sha256 ${createHash('sha256').update(bytes).digest('hex').slice(0, 12)}`;
  }
  return `${String(type)} ${String(uri ?? '')}`;
}

export const scenarios: Record<string, Scenario> = {
  // Text
  'long': {
    about: 'A long Markdown reply: `long [characters] [seconds]`',
    play: async (turn, [characters, seconds]) => {
      const pieces = markdown(number(characters, 4000)).match(/[\s\S]{1,12}/g) ?? [];
      await turn.stream(pieces, seconds === undefined ? pieces.length * 12 : number(seconds, 0) * 1000);
    },
  },
  'flood': {
    about: 'Very many small tokens, "0 1 2 …": `flood [tokens] [seconds]`; 0 seconds means as fast as they are read',
    play: (turn, [count, seconds]) => turn.stream(tokens(number(count, 100_000)), number(seconds, 10) * 1000),
  },
  'ticks': {
    about: 'Chunks that carry their number and the clock in ms, "[7:1735689600000.125] ": `ticks [count] [ms between]`',
    play: async (turn, [count, ms]) => {
      for (let index = 0; index < number(count, 60); index += 1) {
        await turn.stream([`[${index}:${performance.timeOrigin + performance.now()}] `], 0);
        await turn.wait(number(ms, 50));
      }
    },
  },
  'slow start': {
    about: 'Nothing for a while, then a reply: `slow start [seconds]`',
    play: async (turn, [seconds]) => {
      await turn.wait(number(seconds, 5) * 1000);
      await turn.say('That took a moment, but here I am.');
    },
  },
  'slow': {
    about: 'A reply that takes its time, a word each 300 ms: `slow [seconds]`',
    play: (turn, [seconds]) => turn.stream(tokens(Math.ceil(number(seconds, 20) * 3.3)), number(seconds, 20) * 1000),
  },
  'think': {
    about: 'Thoughts, then text',
    play: async (turn) => {
      await turn.think('Thinking: The question has two halves. The first is about the file, the second about who reads it.');
      await turn.wait(300);
      await turn.say('The file is read **once**, by the loader.');
    },
  },
  'silent': { about: 'A turn that ends without a word', play: () => Promise.resolve() },

  // Tools
  'tools': {
    about: 'Thought, text, two tool calls, text',
    play: async (turn) => {
      await turn.think('I should look at the loader before I change anything.');
      await turn.say('I look at the loader first.\n\n');
      await turn.tool({ name: 'read', kind: 'read', title: 'Read src/config.ts', input: { path: 'src/config.ts', offset: 1, limit: 40 }, locations: [{ path: 'src/config.ts', line: 1 }] }, async () => {
        await turn.wait(400);
        return { text: 'const retries = 3;\nexport { retries };\n' };
      });
      const diffs = [{ path: 'src/config.ts', oldText: 'const retries = 3;\nexport { retries };\n', newText: 'const retries = 5;\nconst timeout = 30_000;\nexport { retries, timeout };\n' }];
      await turn.tool({ name: 'edit', kind: 'edit', title: 'Edit src/config.ts', input: { path: 'src/config.ts' }, locations: [{ path: 'src/config.ts', line: 1 }] }, async () => {
        await turn.wait(600);
        return { text: 'Edited src/config.ts', diffs };
      });
      await turn.say('The loader now retries **five** times and has a timeout.');
    },
  },
  'many tools': {
    about: 'Many small tool calls and thoughts: `many tools [count]`',
    play: async (turn, [count]) => {
      for (let index = 0; index < number(count, 30); index += 1) {
        if (index % 5 === 0) await turn.think(`Step ${index / 5 + 1}: on to the next files.`);
        const pattern = `part${index}`;
        await turn.tool({ name: 'grep', kind: 'search', title: `Search ${pattern}`, input: { pattern, path: 'src' } }, () => ({ text: `src/${pattern}.ts:1: ${pattern}` }));
      }
      await turn.say('I have been through all of it.');
    },
  },
  'failed tool': {
    about: 'A tool call that fails',
    play: async (turn) => {
      await turn.tool({ name: 'read', kind: 'read', title: 'Read missing.txt', input: { path: 'missing.txt' } }, () => ({ failed: true, text: 'No such file: missing.txt' }));
      await turn.say('There is no such file.');
    },
  },
  'generating': {
    about: 'A tool call whose input is still being written, with its count of characters',
    play: async (turn) => {
      await turn.tool({ name: 'write', kind: 'edit', title: 'Write notes.md', input: { path: 'notes.md' } }, async (call) => {
        for (let generatedChars = 0; generatedChars <= 3000; generatedChars += 150) {
          call.progress({ status: 'pending', _meta: { generatedChars } });
          await turn.wait(80);
        }
        return { text: 'Wrote notes.md', diffs: [{ path: 'notes.md', oldText: null, newText: markdown(3000) }] };
      });
      await turn.say('The notes are written.');
    },
  },
  'run': {
    about: 'Asks, then really runs a shell command and shows its output live: `run <command>`',
    play: async (turn, args) => {
      const { failed } = await turn.run(args.join(' ') || 'for i in 1 2 3 4 5; do echo "line $i"; sleep 0.3; done');
      await turn.say(failed ? 'The command did not run through.' : 'The command has run.');
    },
  },
  'terminal': {
    about: 'The same in a terminal of the application: `terminal <command>`',
    play: async (turn, args) => {
      const { text = '' } = await turn.terminal(args.join(' ') || 'echo hello');
      await turn.say(`It printed \`${text.trim()}\`.`);
    },
  },
  'read': {
    about: 'Reads a file of the project: `read <path> [line] [limit]`',
    play: async (turn, [path = 'package.json', line, limit]) => {
      const { text = '', failed } = await turn.read(path, line ? Number(line) : undefined, limit ? Number(limit) : undefined);
      await turn.say(failed ? `I could not read it: ${text}` : `It has ${text.length} characters.`);
    },
  },
  'write': {
    about: 'Asks, then really writes a file: `write <path> [text]`',
    play: async (turn, [path = 'hello.txt', ...words]) => {
      const { text = '', failed } = await turn.write(path, `${words.join(' ') || 'Hello'}\n`);
      await turn.say(failed ? `I did not write it: ${text}` : `${path} is written.`);
    },
  },

  // Asking
  'permission': {
    about: 'Asks to run a command, whatever the mode',
    play: async (turn) => {
      await turn.say('I would like to run the tests.\n\n');
      const { failed } = await turn.run('echo "12 tests passed"', 'always');
      await turn.say(failed ? 'All right, I leave them.' : 'All tests pass.');
    },
  },
  'two permissions': {
    about: 'Two requests at the same moment',
    play: async (turn) => {
      const results = await Promise.all([turn.run('echo first', 'always'), turn.run('echo second', 'always')]);
      await turn.say(`Allowed: ${results.filter(({ failed }) => !failed).length} of 2.`);
    },
  },
  'question': {
    about: 'Asks the user: `question [confirm|select|multiple|input]`',
    play: async (turn, [kind = 'select']) => {
      const questions: Record<string, [string, Params]> = {
        confirm: ['Shall I go on?', { confirm: { type: 'boolean' } }],
        select: ['Which colour?', { colour: { type: 'string', oneOf: ['Red', 'Green', 'Blue'].map((title) => ({ const: title.toLowerCase(), title })) } }],
        multiple: ['Which parts?\n1. Loader\n2. Parser\n3. Writer', { parts: { type: 'string', description: 'comma-separated numbers' } }],
        input: ['What should it be called?', { name: { type: 'string', description: 'a short name' } }],
      };
      const [message, properties] = questions[kind] ?? ['Shall I go on?', { confirm: { type: 'boolean' } }];
      const answer = await turn.ask(message, properties);
      await turn.say(answer === undefined ? 'I got no answer.' : `The answer was ${JSON.stringify(answer)}.`);
    },
  },
  'withdrawn question': {
    about: 'Asks, and takes the question back after two seconds',
    play: async (turn) => {
      const answer = await turn.ask('Shall I go on?', { confirm: { type: 'boolean' } }, AbortSignal.timeout(2000)).catch(() => undefined);
      await turn.say(answer === undefined ? 'Never mind, I found out by myself.' : 'Thank you.');
    },
  },

  // Lists, files, pictures
  'todos': {
    about: 'A todo list that is worked off',
    play: async (turn) => {
      const texts = ['Read the loader', "Check the user's values", 'Write a test'];
      const list = texts.map((content, index) => todo(content, 'pending', index + 1));
      await setTodos(turn, 'create_todos', { todos: list }, list);
      for (const [index, content] of texts.entries()) {
        for (const status of ['in_progress', 'completed']) {
          list[index] = todo(content, status, index + 1);
          await setTodos(turn, 'mark_todo', { id: index + 1, content, status }, list);
          await turn.wait(400);
        }
      }
      await turn.say('All three are done.');
    },
  },
  'plan': {
    about: 'A plan, as the protocol has it',
    play: async (turn) => {
      turn.update({ sessionUpdate: SESSION_UPDATE.plan, entries: [{ content: 'Look', priority: 'high', status: 'completed' }, { content: 'Leap', priority: 'medium', status: 'pending' }] });
      await turn.say('That is the plan.');
    },
  },
  'image': {
    about: 'Makes a picture and reports it as a file',
    play: async (turn) => {
      const path = join(tmpdir(), 'scripted-agent', 'square.png');
      mkdirSync(join(path, '..'), { recursive: true });
      writeFileSync(path, Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAgAAAAICAIAAABLbSncAAAAEklEQVR4nGNwSDmPFTEMLQkAu0NQwYbWpZ0AAAAASUVORK5CYII=', 'base64'));
      await turn.say('Here is the picture.');
      const content = { type: 'resource_link', uri: pathToFileURL(path).href, name: 'square.png', mimeType: 'image/png' };
      turn.update({ sessionUpdate: SESSION_UPDATE.agentMessageChunk, content });
      turn.session.log.custom(VEXEL_ARTIFACTS, { artifacts: [{ path, name: 'square.png', mimeType: 'image/png' }] });
    },
  },
  'attachments': {
    about: 'Says what the prompt carried',
    play: (turn) => turn.say(turn.prompt.map((block) => `- ${describeBlock(block)}\n`).join('')),
  },

  // Steering, agents, background work
  'steer': {
    about: 'Works in short steps and takes up guidance after each: `steer [steps]`',
    play: async (turn, [steps]) => {
      for (let index = 1; index <= number(steps, 6); index += 1) {
        await turn.say(`Step ${index}. `);
        await turn.wait(1000);
        await turn.answerSteers();
      }
    },
  },
  'drop steers': {
    about: 'Throws away the guidance that comes within three seconds',
    play: async (turn) => {
      await turn.say('I am busy for three seconds.');
      await turn.wait(3000);
      turn.vendor(EXT_QUEUE_DROPPED_NOTIFICATION, { steering: turn.session.steers.splice(0), followUp: [], reason: 'busy' });
    },
  },
  'subagent': { about: 'Two subagents side by side; one asks for permission', play: subagent },
  'background': {
    about: 'Hands a command off to the background, ends the turn, and goes on when the command is done: `background [seconds]`',
    play: async (turn, [seconds]) => {
      const command = `sleep ${number(seconds, 4)}`;
      let handed: ToolCall | undefined;
      await turn.tool({ name: 'bash', kind: 'execute', title: command, input: { command, run_in_background: true } }, (call) => {
        handed = call;
        return { background: true, text: 'Runs in the background', details: { handoff: true } };
      });
      await turn.say('I tell you when it is done.');
      void afterTurn(turn, number(seconds, 4) * 1000).then(() => {
        beginRun(turn, 'background-task-complete', async (run) => {
          handed?.progress({ status: 'completed', content: [{ type: 'content', content: { type: 'text', text: 'done' } }] });
          run.session.log.custom(BASH_BACKGROUND_SETTLE, { toolCallId: handed?.id, isError: false });
          await run.say('The command in the background is done.');
        });
      });
    },
  },
  'background wait': {
    about: 'Waits for commands in the background',
    play: async (turn) => {
      await turn.tool({ name: 'bash_control', kind: 'other', input: { action: 'wait' } }, async (call) => {
        call.progress({ status: 'in_progress', _meta: { bashControlWait: { commands: [{ command: 'npm test', startedAt: new Date().toISOString() }] } } });
        await turn.wait(3000);
        return { text: 'npm test has ended' };
      });
    },
  },
  'wake': {
    about: 'Ends the turn and begins to speak by itself later: `wake [seconds]`',
    play: async (turn, [seconds]) => {
      await turn.say('I will be back.');
      void afterTurn(turn, number(seconds, 2) * 1000).then(() => beginRun(turn, undefined, (run) => run.say('Here I am again, without being asked.')));
    },
  },
  'compact': {
    about: 'Compacts the context in the middle of a turn',
    play: async (turn) => {
      await turn.say('This is getting long.\n\n');
      await compact(turn.agent, turn.session, 'threshold', 1500);
      await turn.say('Now there is room again.');
    },
  },
  'retry': {
    about: 'Tries a request to the model again',
    play: async (turn) => {
      turn.vendor(EXT_AGENT_ACTIVITY_NOTIFICATION, { kind: 'auto_retry_start', attempt: 1, maxAttempts: 3, delayMs: 2000, errorMessage: 'The model is overloaded' });
      await turn.wait(2000);
      turn.vendor(EXT_AGENT_ACTIVITY_NOTIFICATION, { kind: 'auto_retry_end', success: true, attempt: 1 });
      await turn.say('The second try worked.');
    },
  },
  'routed model': {
    about: 'The router picks a model',
    play: async (turn) => {
      const [requestedModelId, routedModelId] = [turn.session.model, 'vexel-dev/heron-3-large'];
      turn.vendor(EXT_ROUTED_MODEL_NOTIFICATION, { requestedModelId, routedModelId });
      turn.session.log.custom(ROUTED_MODEL_RESOLUTION, { requestedId: requestedModelId.split('/').pop(), provider: 'vexel-dev', modelId: 'heron-3-large' });
      await turn.say('A larger model answers this one.');
    },
  },
  'mode': {
    about: 'The agent changes the permission mode itself: `mode <default|plan|auto|yolo>`',
    play: async (turn, [mode = 'plan']) => {
      turn.session.setOption(PERMISSION_MODE_OPTION_ID, mode);
      turn.update({ sessionUpdate: SESSION_UPDATE.configOption, configOptions: turn.session.configOptions() });
      await turn.say(`The mode is now ${mode}.`);
    },
  },
  'title': {
    about: 'Gives the conversation a title: `title <text>`',
    play: async (turn, args) => {
      turn.session.rename(args.join(' ') || 'A better title');
      turn.update({ sessionUpdate: SESSION_UPDATE.sessionInfo, title: turn.session.title });
    },
  },
  'state': {
    about: "Says the session's settings, as JSON",
    play: (turn) => {
      const { model, mode, cwd, setup } = turn.session;
      return turn.say(`\`\`\`json\n${JSON.stringify({ model, mode, thinking: turn.session.thinking(), cwd, pid: process.pid, ...setup }, null, 2)}\n\`\`\`\n`, 0);
    },
  },
  'env': {
    about: 'Says the value of an environment variable: `env <name>`',
    play: (turn, [name = 'PATH']) => turn.say(`${name}=${process.env[name] ?? ''}`, 0),
  },

  // Going wrong
  'cancel late updates': {
    about: 'Speaks until it is stopped, and for another second after that',
    play: async (turn) => {
      try {
        await turn.stream(tokens(1000), 60_000);
      } finally {
        const last = new Turn(turn.agent, turn.session, []);
        void last.say('But I was not quite finished yet, and these words still come.', 100);
      }
    },
  },
  'ignore cancel': {
    about: 'Does not stop for five seconds when it is stopped',
    play: async (turn) => {
      await turn.wait(600_000).catch(() => {});
      await new Promise((done) => setTimeout(done, 5000));
      throw new TurnEnd('cancelled');
    },
  },
  'hang': { about: 'Says nothing until it is stopped', play: (turn) => turn.wait(2 ** 30) },
  'die': {
    about: 'Ends the process in the middle of a reply: `die [exit status]`',
    play: async (turn, [status]) => {
      await turn.say('This sentence has a beginning, and then');
      await turn.agent.peer.flushed();
      process.exit(number(status, 1));
    },
  },
  'ignore sigterm': {
    about: 'From now on only SIGKILL ends the process; goes on speaking',
    play: async (turn) => {
      ignoreSigterm();
      await turn.stream(tokens(400), 120_000);
    },
  },
  'refuse': { about: 'The agent refuses the request', play: () => Promise.reject(new TurnEnd('refusal')) },
  'fail': {
    about: 'The turn fails: `fail [kind]`, such as rate_limit, provider_5xx or auth',
    play: async (turn, [kind = 'provider_error']) => {
      await turn.say('Let me see.');
      if (kind === 'auth') throw new RpcError(ACP_AUTH_ERROR_CODE, 'The sign-in has expired');
      const message = `The model did not answer (${kind})`;
      const retryAtMs = kind === 'rate_limit' ? Date.now() + 60_000 : undefined;
      turn.finishReply('error', message);
      turn.session.log.custom(TURN_ERROR_CLASSIFICATION, { reason: kind, retryAtMs, rawMessage: message });
      throw new RpcError(-32603, message, { kind, retryAtMs, httpStatusCode: kind === 'rate_limit' ? 429 : 500 });
    },
  },
  'strange': {
    about: 'Sends updates, notifications and requests that nobody knows',
    play: async (turn) => {
      turn.update({ sessionUpdate: 'weather_update', sky: 'clear' });
      turn.vendor('_vexel/never_heard_of', { answer: 42 });
      const answer = await turn.request('_vexel/unheard_of_request', { id: 'strange-1' }).then(JSON.stringify, String);
      await turn.say(`The answer was ${answer}`);
    },
  },
  'help': {
    about: 'Lists the scenes',
    play: (turn) => turn.say(`Write \`/script\` and one of these:\n\n${Object.entries(scenarios).map(([name, { about }]) => `- **${name}**: ${about}\n`).join('')}`, 2),
  },
};

const names = Object.keys(scenarios).sort((a, b) => b.length - a.length);

/** The scene that a line names, its arguments behind the name. */
export function findScene(line: string): Scene {
  const name = names.find((one) => line === one || line.startsWith(`${one} `));
  const scenario = name === undefined ? undefined : scenarios[name];
  if (!scenario || !name) return (turn) => turn.say(`I know no scene "${line}". Try \`/script help\`.`);
  const args = line.slice(name.length).trim().split(/\s+/).filter(Boolean);
  return (turn) => scenario.play(turn, args);
}

const fromSteps = (steps: Step[]): Scene => (turn) => playSteps(turn, steps);

/** By the script's entry for this prompt, by "/script …", by a scene's bare name, or just a friendly reply. */
export function chooseScene(turn: Turn, scripted: string | Step[] | null | undefined): Scene {
  if (scripted) return fromSteps(typeof scripted === 'string' ? [scripted] : scripted);
  const text = turn.text.trim();
  const script = /^\/script\s+([\s\S]+)$/.exec(text)?.[1]?.trim();
  if (script?.startsWith('[')) return fromSteps(JSON.parse(script) as Step[]);
  // Attachments follow the text on lines of their own.
  if (script) return fromSteps((script.split('\n')[0] ?? '').split(';').map((line) => line.trim()));
  if (/^[a-z ]+( \d+)*$/.test(text) && names.includes(text.replace(/( \d+)+$/, ''))) return findScene(text);
  return reply;
}

async function reply(turn: Turn): Promise<void> {
  const words = turn.text.trim();
  const quoted = words.length > 120 ? `${words.slice(0, 120)}…` : words;
  const pictures = turn.prompt.filter(({ type }) => type === 'image').length;
  await turn.think('They want an answer, and I have only a script. I say so, and show what I can do.');
  await turn.say([
    quoted ? `You wrote: “${quoted.replace(/\s+/g, ' ')}”.` : 'You sent no words.',
    ...(pictures ? [`I see ${pictures === 1 ? 'a picture' : `${pictures} pictures`} too.`] : []),
    '\n\nI stand in for the real agent, so I cannot work on that, but I can show you how a session looks. Try one of these:\n\n',
    '- `tools` reads and edits a file\n- `permission` asks before it runs a command\n- `todos` works off a list\n- `long` gives a long answer\n- `help` lists everything else\n',
  ].join(' '));
}
