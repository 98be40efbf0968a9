// Scenes with tool calls.
import type { Diff, ToolResult } from '../steps';
import { markdown } from '../texts';
import type { Turn } from '../turn';
import { number, type Scenes } from './scene';

const sourceLines = (count: number): string[] =>
  Array.from({ length: count }, (_, index) => `export const limit${index + 1} = ${(index + 1) * 10};`);

/** A file with this many lines, changed near its start and its end. */
function changedAtBothEnds(path: string, count: number): Diff {
  const lines = sourceLines(count);
  const changed = lines.with(1, 'export const retries = 5;').with(-2, 'export const timeout = 30_000;');
  return { path, oldText: `${lines.join('\n')}\n`, newText: `${changed.join('\n')}\n` };
}

const PAGE_DIFF: Diff = {
  path: 'index.html',
  oldText: '<body>\n  <div id="root"></div>\n</body>\n',
  newText: '<body>\n  <div id="root"></div>\n  <script>document.title = "Ready & waiting";</script>\n</body>\n',
};

const edit = (turn: Turn, diffs: Diff[], result: ToolResult = { text: 'Edited' }) =>
  turn.tool({ name: 'edit', kind: 'edit', title: 'Edit', input: { path: diffs[0]?.path } }, () => ({
    ...result,
    diffs,
  }));

export const tools: Scenes = {
  tools: {
    about: 'Thinks, and uses two tools',
    play: async (turn) => {
      await turn.think('I should look at the loader before I change anything.');
      await turn.say('I’ll look at the loader first.\n\n');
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
  edits: {
    about: 'Edits two files',
    play: async (turn) => {
      await edit(turn, [changedAtBothEnds('src/limits.ts', 30), PAGE_DIFF]);
      await turn.say('I changed both files.');
    },
  },
  'failed edit': {
    about: 'Fails to edit a file',
    play: async (turn) => {
      await edit(turn, [PAGE_DIFF], { failed: true, text: 'index.html is read-only.' });
      await turn.say('I could not change the page.');
    },
  },
  'large edit': {
    about: 'Edits a long file: `large edit [lines]`',
    play: async (turn, [lines]) => {
      await edit(turn, [changedAtBothEnds('src/limits.ts', number(lines, 4000))]);
      await turn.say('I changed the long file.');
    },
  },
  'many tools': {
    about: 'Thinks and uses tools many times: `many tools [count]`',
    play: async (turn, [count]) => {
      for (let index = 0; index < number(count, 30); index += 1) {
        if (index % 5 === 0) await turn.think(`Step ${index / 5 + 1}: on to the next files.`);
        const pattern = `part${index}`;
        await turn.tool(
          { name: 'grep', kind: 'search', title: `Search ${pattern}`, input: { pattern, path: 'src' } },
          () => ({ text: `src/${pattern}.ts:1: ${pattern}` }),
        );
      }
      await turn.say('I’ve looked through everything.');
    },
  },
  'failed tool': {
    about: 'Uses a tool that fails',
    play: async (turn) => {
      await turn.tool(
        { name: 'read', kind: 'read', title: 'Read missing.txt', input: { path: 'missing.txt' } },
        () => ({ failed: true, text: 'No such file: missing.txt' }),
      );
      await turn.say('There is no such file.');
    },
  },
  generating: {
    about: "Takes a while to write a tool's input, and shows how long it is so far",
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
      await turn.say('The notes are ready.');
    },
  },
  run: {
    about: 'Asks for permission, then runs a real shell command and shows its output live: `run <command>`',
    play: async (turn, args) => {
      const { failed } = await turn.run(args.join(' ') || 'for i in 1 2 3 4 5; do echo "line $i"; sleep 0.3; done');
      await turn.say(failed ? 'The command didn’t run, or it failed.' : 'The command has finished.');
    },
  },
  terminal: {
    about: "Does the same in one of the application's terminals: `terminal <command>`",
    play: async (turn, args) => {
      const { text = '' } = await turn.terminal(args.join(' ') || 'echo hello');
      await turn.say(`It printed \`${text.trim()}\`.`);
    },
  },
  read: {
    about: 'Reads a file in the project: `read <path> [line] [limit]`',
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
    about: 'Asks for permission, then writes a real file: `write <path> [text]`',
    play: async (turn, [path = 'hello.txt', ...words]) => {
      const { text = '', failed } = await turn.write(path, `${words.join(' ') || 'Hello'}\n`);
      await turn.say(failed ? `I did not write it: ${text}` : `I wrote ${path}.`);
    },
  },
};
