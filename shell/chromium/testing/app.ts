// A small application for the tests that start, exit and kill complete processes. It reports its events as one JSON
// array per line. Arguments: the user-data directory and the path of the bridge script.
import { createChromiumShell } from '../shell';
import { servePages } from './servePages';

const tell = (...what: unknown[]) => console.log(JSON.stringify(what));
const [, , userDataDir = '', bridgeScriptPath = ''] = process.argv;

const shell = createChromiumShell({
  appName: 'Shell test',
  isPackaged: process.env.PACKAGED === '1',
  bridgeScriptPath,
  insideScriptPath: '',
  updates: process.env.INSTALLATION
    ? { version: '1.0.0', publicKey: '', installDir: process.env.INSTALLATION, program: 'an older one' }
    : undefined,
});
shell.app.setUserDataDir(userDataDir);
if (!(await shell.app.requestSingleInstanceLock())) {
  tell('refused');
  await shell.app.exit(0);
}
shell.app.on('second-instance', ({ argv }) => tell('second', argv.at(-1)));
shell.app.on('window-all-closed', () => shell.app.quit());
shell.app.on('before-quit', (event) => {
  event.preventDefault();
  tell('quit');
  // Simulates a shutdown that takes some time, which must not be cut short when the window or its browser ends.
  setTimeout(() => void shell.app.exit(0), 500);
});
shell.schemes.declare([{ scheme: 'vexel', privileges: { standard: true } }]);
servePages(shell, { 'index.html': '<p>hello' });
await shell.app.whenReady();
const window = shell.windows.create({ width: 800, height: 600, backgroundColor: '#f5f5f5' });
await window.page.load('vexel://app/index.html');
process.on('SIGUSR2', () => {
  shell.app.relaunch(process.env.SUCCESSOR);
  shell.app.quit();
});
const browser = (await shell.metrics.read()).find(({ type }) => type === 'window');
tell('running', browser?.pid);
