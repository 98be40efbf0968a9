// Scenes that wait for the user.
import type { Params } from '../rpc';
import type { Scenes } from './scene';
import { askingSubagents } from './subagents';

export const asking: Scenes = {
  permission: {
    about: 'Asks for permission to run a command, in any permission mode',
    play: async (turn) => {
      await turn.say('I’d like to see which files are here.\n\n');
      const { failed, text = '' } = await turn.run('ls', 'always');
      await turn.say(
        failed ? 'All right, I won’t look.' : `This folder contains: ${text.trim().replaceAll('\n', ', ')}.`,
      );
    },
  },
  'two permissions': {
    about: 'Asks for two permissions at once',
    play: async (turn) => {
      const results = await Promise.all([turn.run('echo first', 'always'), turn.run('echo second', 'always')]);
      await turn.say(`Allowed: ${results.filter(({ failed }) => !failed).length} of 2.`);
    },
  },
  question: {
    about: 'Asks you a question: `question [confirm|select|multiple|input]`',
    play: async (turn, [kind = 'select']) => {
      const questions: Record<string, [string, Params]> = {
        confirm: ['Shall I go on?', { confirm: { type: 'boolean' } }],
        select: [
          'Which colour should the button be?',
          {
            colour: {
              type: 'string',
              oneOf: ['Red', 'Green', 'Blue'].map((title) => ({ const: title.toLowerCase(), title })),
            },
          },
        ],
        multiple: [
          'Which parts?\n1. Loader\n2. Parser\n3. Writer',
          { parts: { type: 'string', description: 'comma-separated numbers' } },
        ],
        input: ['What should it be called?', { name: { type: 'string', description: 'a short name' } }],
      };
      const [message, properties] = questions[kind] ?? ['Shall I go on?', { confirm: { type: 'boolean' } }];
      const answer = await turn.ask(message, properties);
      await turn.say(answer === undefined ? 'You didn’t answer.' : `The answer was ${JSON.stringify(answer)}.`);
    },
  },
  'two questions': {
    about: 'Asks two questions at once',
    play: async (turn) => {
      const answers = await Promise.all([
        turn.ask('Shall I keep the old name?', { confirm: { type: 'boolean' } }),
        turn.ask('Shall I write a test?', { confirm: { type: 'boolean' } }),
      ]);
      await turn.say(`The answers were ${JSON.stringify(answers)}.`);
    },
  },
  'asking subagents': {
    about: 'Starts two subagents: one asks for permission, the other asks a question',
    play: askingSubagents,
  },
  'withdrawn question': {
    about: 'Asks a question, and withdraws it after two seconds',
    play: async (turn) => {
      const answer = await turn
        .ask('Shall I go on?', { confirm: { type: 'boolean' } }, AbortSignal.timeout(2000))
        .catch(() => undefined);
      await turn.say(answer === undefined ? 'Never mind, I found out myself.' : 'Thank you.');
    },
  },
};
