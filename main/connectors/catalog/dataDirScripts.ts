// Two small programs for the script runtime. Each gets a connector's folder as its argument.

/** A process of its own trusts no caller with the folder: what holds more than a connector's data is refused here too. */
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

/** Ends with 0 when a sign-in is stored that is good for another minute. Two of them in one place tell nothing. */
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
