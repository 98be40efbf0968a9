// Scenes with text only.
import { sections, tokens } from '../texts';
import { number, type Scenes } from './scene';

export const talk: Scenes = {
  long: {
    about: 'Writes a long Markdown reply: `long [characters] [seconds]`',
    briefly: '400 0',
    play: async (turn, [characters, seconds]) => {
      const pieces = sections(number(characters, 4000)).match(/[\s\S]{1,12}/g) ?? [];
      await turn.stream(pieces, seconds === undefined ? pieces.length * 12 : number(seconds, 0) * 1000);
    },
  },
  flood: {
    about:
      'Streams a huge number of small tokens: `flood [tokens] [seconds]`. With 0 seconds, it streams as fast as it can',
    briefly: '200 0',
    play: (turn, [count, seconds]) => turn.stream(tokens(number(count, 100_000)), number(seconds, 10) * 1000),
  },
  ticks: {
    about:
      'Streams numbered chunks with the time in ms, such as "[7:1735689600000.125] ": `ticks [count] [ms between]`',
    briefly: '3 0',
    play: async (turn, [count, ms]) => {
      for (let index = 0; index < number(count, 60); index += 1) {
        await turn.stream([`[${index}:${performance.timeOrigin + performance.now()}] `], 0);
        await turn.wait(number(ms, 50));
      }
    },
  },
  'slow start': {
    about: 'Waits for a while before it replies: `slow start [seconds]`',
    briefly: '0',
    play: async (turn, [seconds]) => {
      await turn.wait(number(seconds, 5) * 1000);
      await turn.say('That took a moment, but here I am.');
    },
  },
  slow: {
    about: 'Replies slowly, with a word every 300 ms: `slow [seconds]`',
    briefly: '1',
    play: (turn, [seconds]) => turn.stream(tokens(Math.ceil(number(seconds, 20) * 3.3)), number(seconds, 20) * 1000),
  },
  think: {
    about: 'Thinks, then replies',
    play: async (turn) => {
      await turn.think(
        'Thinking: The question has two halves. The first is about the file, the second about who reads it.',
      );
      await turn.wait(300);
      await turn.say('The file is read **once**, by the loader.');
    },
  },
  silent: { about: 'Ends the turn without saying anything', play: () => Promise.resolve() },
};
