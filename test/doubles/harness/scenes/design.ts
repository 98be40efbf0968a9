// A design that grows while the user watches. The agent really writes it, piece by piece, to the folder that
// the system prompt names.
import { mkdir, rename, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { readScript } from '../script';
import type { Turn } from '../turn';
import type { Scenes } from './scene';

const HEAD = `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <title>The harbour</title>
    <style>
      body { margin: 0 auto; max-width: 40rem; padding: 2rem; font: 16px/1.6 system-ui, sans-serif; color: #1d2b36; background: #f6f3ec url("waves.svg") repeat-x bottom; }
      img { width: 100%; border-radius: 12px; }
      button { padding: 0.6rem 1.2rem; border: 0; border-radius: 8px; font: inherit; color: white; background: #1f6f78; }
    </style>
  </head>
  <body>
`;

const PIECES = [
  HEAD,
  '    <h1>A berth for the night</h1>\n    <p>Three quays, one crane and a keeper who has seen every storm.</p>\n',
  '    <p><img src="./harbour%20view.svg?v=1" alt="The harbour at dusk" /></p>\n',
  `    <button>Boats: <span>0</span></button>
    <script>
      const boats = document.querySelector('span');
      document.querySelector('button').onclick = () => (boats.textContent = Number(boats.textContent) + 1);
    </script>
`,
  '    <p><a href="#tides">Tides</a></p>\n    <h2 id="tides">Tides</h2>\n    <p>The old basin falls dry for two hours.</p>\n',
  '  </body>\n</html>\n',
];

const VIEW = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 600 260"><rect width="600" height="260" fill="#f2b880"/><circle cx="430" cy="120" r="46" fill="#fff1d6"/><rect y="160" width="600" height="100" fill="#1f6f78"/><path d="M120 165h150l-24 32H146zM190 160V60l64 92z" fill="#1d2b36"/></svg>`;
const WAVES = `<svg xmlns="http://www.w3.org/2000/svg" width="80" height="16"><path d="M0 12q20-16 40 0t40 0" fill="none" stroke="#1f6f78" stroke-width="2"/></svg>`;

/** The folder that the application has given to the agent. */
function designFolder({ session }: Turn): string {
  const folder = /"([^"]+)"/.exec(session.setup.systemPrompt ?? '')?.[1];
  if (!folder) throw new Error('Nobody has told me where the design belongs.');
  return folder;
}

/** A tool call that writes one file, once for each given version. */
const write = (turn: Turn, name: string, steps: string[], put: (file: string, text: string) => Promise<void>) => {
  const file = path.join(designFolder(turn), name);
  const place = { input: { path: file }, locations: [{ path: file }] };
  return turn.tool({ name: 'write', kind: 'edit', title: `Write ${name}`, ...place }, async () => {
    await mkdir(path.dirname(file), { recursive: true });
    for (const text of steps) {
      await put(file, text);
      // Long enough for the user to see the page grow.
      await turn.wait(40 * (readScript().delayMs ?? 12));
    }
    return { text: `Wrote ${name}`, diffs: [{ path: file, oldText: null, newText: steps.at(-1) ?? '' }] };
  });
};

async function replace(file: string, text: string): Promise<void> {
  await writeFile(`${file}.new`, text);
  await rename(`${file}.new`, file);
}

export const design: Scenes = {
  design: {
    about: 'In design mode, creates a page with pictures and a button, a second page, and notes',
    play: async (turn) => {
      const page = PIECES.map((_, index) => PIECES.slice(0, index + 1).join(''));
      await turn.say('I’ll begin with the pictures, and then write the page.\n\n');
      await write(turn, 'harbour view.svg', [VIEW], writeFile);
      await write(turn, 'waves.svg', [WAVES], writeFile);
      await write(turn, 'index.html', page, writeFile);
      await write(turn, 'notes.md', ['# Notes\n\n- The button counts **boats**.\n- The basin falls dry.\n'], writeFile);
      await write(turn, 'pages/crane.html', [`${HEAD}    <h1>The crane</h1>\n  </body>\n</html>\n`], writeFile);
      await write(turn, 'index.html', [page.at(-1)!.replace('for the night', 'for every night')], replace);
      await turn.say('The page is ready. Click its button: it counts the boats.');
    },
  },
};
