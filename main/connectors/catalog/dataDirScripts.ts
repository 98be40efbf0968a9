// Two small scripts that run in their own Node.js process. Each receives a connector's folder as its argument.

/**
 * Adds a check to a script: it refuses to run on the root folder, and on a folder that is or contains the user's home
 * folder. A wrong argument could otherwise delete all of the user's files.
 */
const onConnectorFolder = (verb: 'delete' | 'read', work: string) => `
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const dir = process.argv[1] ? path.resolve(process.argv[1]) : '';
const toHome = path.relative(dir, os.homedir());
const holdsHome = !path.isAbsolute(toHome) && toHome.split(path.sep)[0] !== '..';
if (!dir || dir === path.parse(dir).root || holdsHome) {
  console.error('refusing to ${verb} ' + JSON.stringify(dir) + ': not a connector data directory');
  process.exit(1);
}
${work}`;

export const CONNECTOR_DATA_DIR_FORGET_SCRIPT = onConnectorFolder(
  'delete',
  'fs.rmSync(dir, { recursive: true, force: true });',
);

/**
 * Exits with 0 if a stored sign-in is valid for at least another minute. If a folder contains two sign-ins, the check
 * fails, because it is unclear which one is used.
 */
export const ATLASSIAN_TOKEN_STORE_CHECK_SCRIPT = onConnectorFolder(
  'read',
  `
const isUsable = (store) => {
  const files = fs.readdirSync(store).filter((name) => name.endsWith('_tokens.json'));
  if (files.length !== 1) return false;
  const { expires_at } = JSON.parse(fs.readFileSync(path.join(store, files[0]), 'utf8'));
  return Number.isFinite(expires_at) && expires_at > Date.now() + 60000;
};
const stores = fs
  .readdirSync(dir, { withFileTypes: true })
  .filter((entry) => entry.isDirectory() && /^mcp-remote-v[0-9]+$/.test(entry.name));
process.exitCode = stores.some(({ name }) => isUsable(path.join(dir, name))) ? 0 : 1;`,
);
