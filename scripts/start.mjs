// The script for `npm start`. Runs the application with the installed agent, or the demo if there is none. Without a
// display, the scripted agent works in a hidden window, and the conversation is printed.
import { fileURLToPath } from 'node:url';
import { requireGit } from './ensure-browser.mjs';
import { buildApplication, IS_RUNNING, run } from './freshBuild.mjs';

const plan = (await run(['--import', 'tsx', 'scripts/startPlan.ts'], 'pipe')).trim().split('\n').at(-1);

if (plan === 'application') {
  await buildApplication();
  const program = new URL('../dist/main/main.js', import.meta.url);
  // The application uses this path to restart itself.
  process.argv[1] = fileURLToPath(program);
  // In the user's projects, the agent must not get the settings and programs that npm has chosen for this folder.
  for (const name of Object.keys(process.env)) if (/^npm_|^INIT_CWD$|^NODE$/.test(name)) delete process.env[name];
  process.env.PATH = (process.env.PATH ?? '').replace(/^.*?node-gyp-bin[:;]/, '');
  await import(program);
} else if (plan === 'running') {
  console.log(IS_RUNNING);
} else if (plan === 'demo') {
  console.log(`No agent was found on this machine, so this is a demo with a scripted agent.
It doesn't touch your own files. To use the real agent, install "vexel" or set VEXEL_CLI_PATH to its path.
`);
  process.argv.push('--quiet');
  await import('./demo.mjs');
} else {
  requireGit();
  console.log('There is no display, so the window stays hidden while a scripted agent works in it.\n');
  await Promise.all([buildApplication(), run(['scripts/build.mjs', 'harness'])]);
  const picture = fileURLToPath(new URL('../.demo/window.png', import.meta.url));
  await run(['--import', 'tsx', 'scripts/picture.ts', picture], 'inherit');
  console.log(`\nScreenshot of the window: ${picture}`);
}
