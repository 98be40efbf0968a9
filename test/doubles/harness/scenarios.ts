// All scenes of the scripted agent, and how a prompt chooses one.
import { asking } from './scenes/asking';
import type { Scenes } from './scenes/scene';
import { talk } from './scenes/talk';
import { things } from './scenes/things';
import { tools } from './scenes/tools';
import { trouble } from './scenes/trouble';
import { work } from './scenes/work';
import { playSteps, type Step } from './steps';
import type { Turn } from './turn';

type Play = (turn: Turn) => Promise<void>;

const scenarios: Scenes = {
  ...talk,
  ...tools,
  ...asking,
  ...things,
  ...work,
  ...trouble,
  help: {
    about: 'Lists the scenes',
    play: (turn) =>
      turn.say(
        `Write \`/script\` and one of these:\n\n${Object.entries(scenarios)
          .map(([name, { about }]) => `- **${name}**: ${about}\n`)
          .join('')}`,
        2,
      ),
  },
};

const names = Object.keys(scenarios).sort((a, b) => b.length - a.length);

/** The scene that a line names, its arguments behind the name. */
export function findScene(line: string): Play {
  const name = names.find((one) => line === one || line.startsWith(`${one} `));
  const scenario = name === undefined ? undefined : scenarios[name];
  if (!scenario || !name) return (turn) => turn.say(`I know no scene "${line}". Try \`/script help\`.`);
  const args = line.slice(name.length).trim().split(/\s+/).filter(Boolean);
  return (turn) => scenario.play(turn, args);
}

const fromSteps =
  (steps: Step[]): Play =>
  (turn) =>
    playSteps(turn, steps);

/** By the script's entry for this prompt, by "/script …", by a scene's bare name, or just a friendly reply. */
export function chooseScene(turn: Turn, scripted: string | Step[] | null | undefined): Play {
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
  await turn.say(
    [
      quoted ? `You wrote: “${quoted.replace(/\s+/g, ' ')}”.` : 'You sent no words.',
      ...(pictures ? [`I see ${pictures === 1 ? 'a picture' : `${pictures} pictures`} too.`] : []),
      '\n\nI stand in for the real agent, so I cannot work on that, but I can show you how a session looks. Try one of these:\n\n- `tools` reads and edits a file\n- `permission` asks before it runs a command\n- `todos` works off a list\n- `long` gives a long answer\n- `help` lists everything else\n',
    ].join(' '),
  );
}
