// All scenes of the scripted agent, the choice of a scene for a prompt, and the playing of composed steps.
import { SESSION_UPDATE } from '@/shared/acp/protocol';
import { asking } from './scenes/asking';
import { design } from './scenes/design';
import { diagrams } from './scenes/diagrams';
import { canChangeFiles, files } from './scenes/files';
import { mcp } from './scenes/mcp';
import { RpcError } from './rpc';
import type { Scenes } from './scenes/scene';
import { runChild } from './scenes/subagents';
import { talk } from './scenes/talk';
import { things } from './scenes/things';
import { tools } from './scenes/tools';
import { trouble } from './scenes/trouble';
import { work } from './scenes/work';
import type { Step } from './steps';
import { type Turn, TurnEnd } from './turn';

type Play = (turn: Turn) => Promise<void>;

export const scenarios: Scenes = {
  help: {
    about: 'Lists the scenes',
    play: (turn) =>
      turn.say(
        `Type \`/script\`, then one of these:\n\n${Object.entries(scenarios)
          .map(([name, { about }]) => `- **${name}**: ${about}\n`)
          .join('')}`,
        2,
      ),
  },
  // The window shows the end of this list, so the most useful scenes for a visitor are there.
  ...trouble,
  ...mcp,
  ...talk,
  ...work,
  ...tools,
  ...design,
  ...diagrams,
  ...things,
  ...asking,
  ...files,
};

const names = Object.keys(scenarios).sort((a, b) => b.length - a.length);

/** Returns the scene whose name begins the line. The rest of the line contains its arguments. */
export function findScene(line: string): Play {
  const name = names.find((one) => line === one || line.startsWith(`${one} `));
  const scenario = name === undefined ? undefined : scenarios[name];
  if (!scenario || !name) return (turn) => turn.say(`I don’t know the scene "${line}". Try \`/script help\`.`);
  const args = line.slice(name.length).trim().split(/\s+/).filter(Boolean);
  return (turn) => scenario.play(turn, args);
}

const fromSteps =
  (steps: Step[]): Play =>
  (turn) =>
    playSteps(turn, steps);

/** Uses the script's entry for this prompt, "/script …" or a scene's name. Other prompts get a friendly reply. */
export function chooseScene(turn: Turn, scripted: string | Step[] | null | undefined): Play {
  if (scripted) return fromSteps(typeof scripted === 'string' ? [scripted] : scripted);
  const text = turn.text.trim();
  const script = /^\/script\s+([\s\S]+)$/.exec(text)?.[1]?.trim();
  if (script?.startsWith('[')) return fromSteps(JSON.parse(script) as Step[]);
  // Attachments follow the text on separate lines.
  if (script) return fromSteps((script.split('\n')[0] ?? '').split(';').map((line) => line.trim()));
  if (/^[a-z ]+( \d+)*$/.test(text) && names.includes(text.replace(/( \d+)+$/, ''))) return findScene(text);
  // The first code session in the demo ends with this offer.
  if (/\b(go on|yes|ok)\b/i.test(text) && canChangeFiles(turn.session.cwd)) return findScene('change files');
  return reply;
}

const SUGGESTIONS = `I’m a script that plays the AI agent, so I can’t answer you. But I work with real files and commands. Try one of these:

- \`write site\` writes a small web page that you can open
- \`todos\` works through a list
- \`question\` asks you something
- \`permission\` asks before it runs a command

\`help\` lists everything else.
`;

async function reply(turn: Turn): Promise<void> {
  const words = turn.text.trim();
  const quoted = words.length > 120 ? `${words.slice(0, 120)}…` : words;
  const pictures = turn.prompt.filter(({ type }) => type === 'image').length;
  await turn.think('I only have a script. I say so, and suggest what to try.');
  await turn.say(
    [
      quoted ? `You wrote: “${quoted.replace(/\s+/g, ' ')}”.` : 'You didn’t write anything.',
      ...(pictures ? [`I see ${pictures === 1 ? 'a picture' : `${pictures} pictures`} too.`] : []),
      `\n\n${SUGGESTIONS}`,
    ].join(' '),
  );
}

async function playStep(turn: Turn, step: Step): Promise<void> {
  if (typeof step === 'string') {
    turn.beginParagraph();
    await findScene(step)(turn);
  } else if (Array.isArray(step)) await playSteps(turn, step);
  else if ('say' in step) await turn.say(step.say, step.delayMs);
  else if ('think' in step) await turn.think(step.think);
  else if ('wait' in step) await turn.wait(step.wait);
  else if ('gate' in step) await turn.pass(step.gate);
  else if ('tool' in step) {
    const { result = {}, ms = 0, gate, ...use } = step.tool;
    await turn.tool(use, async () => {
      await (gate ? turn.pass(gate) : turn.wait(ms));
      return result;
    });
  } else if ('run' in step) await turn.run(step.run);
  else if ('terminal' in step) await turn.terminal(step.terminal);
  else if ('read' in step) await turn.read(step.read);
  else if ('write' in step) await turn.write(step.write, step.text);
  else if ('ask' in step)
    await turn.say(`The answer was ${JSON.stringify((await turn.ask(step.ask, step.properties)) ?? null)}.`);
  else if ('together' in step) await Promise.all(step.together.map((one) => playStep(turn, one)));
  else if ('subagent' in step) await runChild(turn, step.subagent, (child) => playSteps(child, step.steps));
  else if ('update' in step)
    turn.agent.update(step.sessionId ?? turn.session.id, { sessionUpdate: SESSION_UPDATE.plan, ...step.update });
  else if ('notify' in step) turn.vendor(step.notify, step.params);
  else if ('request' in step)
    await turn.say(`\`${JSON.stringify(await turn.request(step.request, step.params).catch(String))}\``);
  else if ('line' in step) turn.agent.peer.writeLine(step.line.replaceAll('$SESSION', turn.session.id));
  else if ('stop' in step) throw new TurnEnd(step.stop);
  else if ('fail' in step) throw new RpcError(-32600, step.fail);
  else if ('exit' in step) {
    await turn.agent.peer.flushed();
    process.exit(step.exit);
  } else throw new Error(`unknown step: ${JSON.stringify(step)}`);
}

async function playSteps(turn: Turn, steps: Step[]): Promise<void> {
  for (const step of steps) await playStep(turn, step);
}
