// What a fresh demo holds, so that there is something to try. A file that exists is left as the user made it.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** To mention with "@"; the last three are never offered. */
const HOME_FILES = {
  'notes/Ideas for spring.md': '# Ideas for spring\n\n- A shed for the bicycles\n- Beans along the fence\n',
  'notes/reading list.txt': 'The Long Harbor\nA Field Guide to Lanterns\n',
  'src/config.ts': 'const retries = 3;\nexport { retries };\n',
  'src/loader.ts': "import { retries } from './config';\n\nexport const attempts = retries + 1;\n",
  'budget.csv': 'item,amount\nseeds,12\ntimber,340\n',
  '.gitignore': 'private/\n',
  'private/diary.md': 'Ignored by .gitignore.\n',
  'node_modules/left-out/index.js': '',
};

/** The older connectors file, whose servers the settings offer to import. */
const olderConnectors = ({ referenceServer, mcpOrigin }) => ({
  'older-local': { type: 'mcp-stdio', ...referenceServer, env: { OLD_SECRET: 'never-imported' }, color: 'green' },
  'older-remote': { type: 'mcp-http', url: `${mcpOrigin}/open`, headers: { 'X-Team': 'never-imported' } },
});

function provide(file, text) {
  if (existsSync(file)) return;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

export function provideDemoData({ home, dataDir, ...servers }) {
  for (const [name, text] of Object.entries(HOME_FILES)) provide(join(home, name), text);
  provide(join(dataDir, 'tavrin/connectors.json'), JSON.stringify(olderConnectors(servers), null, 2));
}
