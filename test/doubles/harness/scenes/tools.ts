// Scenes with tool calls.
import { asParams } from '../rpc';
import { markdown } from '../texts';
import { number, type Scenes } from './scene';

export const tools: Scenes = {
  mcp: {
    about: '`mcp <server> <tool> [JSON]`: calls a tool of a server of mcp.json',
    play: async (turn, [server = '', tool = '', ...json]) => {
      const input = asParams(JSON.parse(json.join(' ') || '{}'));
      const use = { name: `${server}_${tool}`, kind: 'other', input } as const;
      const { failed } = await turn.tool(use, () => turn.agent.mcp.call(server, tool, input));
      await turn.say(failed ? 'The tool failed.' : 'The tool has answered.');
    },
  },
  tools: {
    about: 'Thought, text, two tool calls, text',
    play: async (turn) => {
      await turn.think('I should look at the loader before I change anything.');
      await turn.say('I look at the loader first.\n\n');
      await turn.tool(
        {
          name: 'read',
          kind: 'read',
          title: 'Read src/config.ts',
          input: { path: 'src/config.ts', offset: 1, limit: 40 },
          locations: [{ path: 'src/config.ts', line: 1 }],
        },
        async () => {
          await turn.wait(400);
          return { text: 'const retries = 3;\nexport { retries };\n' };
        },
      );
      const diffs = [
        {
          path: 'src/config.ts',
          oldText: 'const retries = 3;\nexport { retries };\n',
          newText: 'const retries = 5;\nconst timeout = 30_000;\nexport { retries, timeout };\n',
        },
      ];
      await turn.tool(
        {
          name: 'edit',
          kind: 'edit',
          title: 'Edit src/config.ts',
          input: { path: 'src/config.ts' },
          locations: [{ path: 'src/config.ts', line: 1 }],
        },
        async () => {
          await turn.wait(600);
          return { text: 'Edited src/config.ts', diffs };
        },
      );
      await turn.say('The loader now retries **five** times and has a timeout.');
    },
  },
  'many tools': {
    about: 'Many small tool calls and thoughts: `many tools [count]`',
    play: async (turn, [count]) => {
      for (let index = 0; index < number(count, 30); index += 1) {
        if (index % 5 === 0) await turn.think(`Step ${index / 5 + 1}: on to the next files.`);
        const pattern = `part${index}`;
        await turn.tool(
          { name: 'grep', kind: 'search', title: `Search ${pattern}`, input: { pattern, path: 'src' } },
          () => ({ text: `src/${pattern}.ts:1: ${pattern}` }),
        );
      }
      await turn.say('I have been through all of it.');
    },
  },
  'failed tool': {
    about: 'A tool call that fails',
    play: async (turn) => {
      await turn.tool(
        { name: 'read', kind: 'read', title: 'Read missing.txt', input: { path: 'missing.txt' } },
        () => ({ failed: true, text: 'No such file: missing.txt' }),
      );
      await turn.say('There is no such file.');
    },
  },
  generating: {
    about: 'A tool call whose input is still being written, with its count of characters',
    play: async (turn) => {
      await turn.tool(
        { name: 'write', kind: 'edit', title: 'Write notes.md', input: { path: 'notes.md' } },
        async (call) => {
          for (let generatedChars = 0; generatedChars <= 3000; generatedChars += 150) {
            call.progress({ status: 'pending', _meta: { generatedChars } });
            await turn.wait(80);
          }
          return { text: 'Wrote notes.md', diffs: [{ path: 'notes.md', oldText: null, newText: markdown(3000) }] };
        },
      );
      await turn.say('The notes are written.');
    },
  },
  run: {
    about: 'Asks, then really runs a shell command and shows its output live: `run <command>`',
    play: async (turn, args) => {
      const { failed } = await turn.run(args.join(' ') || 'for i in 1 2 3 4 5; do echo "line $i"; sleep 0.3; done');
      await turn.say(failed ? 'The command did not run through.' : 'The command has run.');
    },
  },
  terminal: {
    about: 'The same in a terminal of the application: `terminal <command>`',
    play: async (turn, args) => {
      const { text = '' } = await turn.terminal(args.join(' ') || 'echo hello');
      await turn.say(`It printed \`${text.trim()}\`.`);
    },
  },
  read: {
    about: 'Reads a file of the project: `read <path> [line] [limit]`',
    play: async (turn, [path = 'package.json', line, limit]) => {
      const { text = '', failed } = await turn.read(
        path,
        line ? Number(line) : undefined,
        limit ? Number(limit) : undefined,
      );
      await turn.say(failed ? `I could not read it: ${text}` : `It has ${text.length} characters.`);
    },
  },
  write: {
    about: 'Asks, then really writes a file: `write <path> [text]`',
    play: async (turn, [path = 'hello.txt', ...words]) => {
      const { text = '', failed } = await turn.write(path, `${words.join(' ') || 'Hello'}\n`);
      await turn.say(failed ? `I did not write it: ${text}` : `${path} is written.`);
    },
  },
};
