// Opens the screens and dialogs of the application one after the other, with the demo's data. The accessibility tests
// check each of them, and scripts take screenshots.
import type { Page } from 'playwright-core';
import { allowChanges, button, promptField, send, turnEnded } from './conversation';
import { pane } from './workPanel';

const switchMode = (page: Page, mode: string) => page.getByRole('tab', { name: mode, exact: true }).click();
const dialog = (page: Page) => page.getByRole('dialog');
const menuItem = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true });

async function closeDialog(page: Page): Promise<void> {
  await page.keyboard.press('Escape');
  await dialog(page).waitFor({ state: 'detached' });
}

async function* chatScreens(page: Page): AsyncGenerator<string> {
  await promptField(page).waitFor();
  yield 'new chat';
  await promptField(page).fill('/');
  await page.getByRole('option').first().waitFor();
  yield 'suggestions';
  await send(page, '/script tools; edits; diagram');
  await turnEnded(page);
  yield 'conversation';
  await button(page, 'Open diagram full screen').first().click();
  await dialog(page).getByRole('button', { name: 'Zoom in' }).waitFor();
  yield 'lightbox';
  await closeDialog(page);
  await send(page, '/script permission');
  await button(page, 'Allow once').waitFor();
  yield 'permission';
  await button(page, 'Allow once').click();
  await turnEnded(page);
  await send(page, '/script question');
  await button(page, 'Submit').waitFor();
  yield 'question';
  await page.keyboard.press('Escape');
  await button(page, 'Stop generating').click();
  await turnEnded(page);
  await send(page, '/script [{"subagent":"Find the loader","steps":[{"say":"It is in `src/config.ts`."}]}]');
  await turnEnded(page);
  await page.getByRole('button', { name: /^Subagent .*Find the loader/ }).click();
  await page.getByRole('tab', { name: 'Find the loader' }).waitFor();
  yield 'subagent';
  await button(page, 'Close Find the loader').click();
  await button(page, 'Saved sessions').click();
  yield 'history';
  await page.keyboard.press('Escape');
}

async function* dialogs(page: Page): AsyncGenerator<string> {
  await page.keyboard.press('Control+k');
  await dialog(page).getByRole('combobox').fill('whale oil');
  await dialog(page).getByRole('option').first().waitFor();
  yield 'search';
  await closeDialog(page);
  await button(page, 'Scheduled tasks').click();
  await dialog(page).getByLabel('Name').fill('Briefing');
  yield 'new task';
  await dialog(page).getByLabel('Instructions').fill('Brief me on the harbour.');
  await button(page, 'Save').click();
  await button(page, 'Run now').waitFor();
  yield 'scheduled tasks';
  await closeDialog(page);
  await button(page, 'Send feedback').click();
  await dialog(page).waitFor();
  yield 'feedback';
  await button(page, 'Add screenshot').click();
  await button(page, 'Use selection').waitFor();
  yield 'screenshot editor';
  await button(page, 'Cancel').click();
  await button(page, 'Add screenshot').waitFor();
  await closeDialog(page);
}

async function* codeScreens(page: Page): AsyncGenerator<string> {
  await switchMode(page, 'Code');
  await button(page, 'New project').click();
  await dialog(page).waitFor();
  yield 'new project';
  await closeDialog(page);
  // The user doesn't trust this project yet.
  await button(page, 'New session in Tides').click();
  await button(page, 'Trust Tides').waitFor();
  yield 'new code session';
  await button(page, 'New session in Shop').click();
  await send(page, '/script change files');
  await allowChanges(page, 'src/giftCards.ts', 'src/cart.ts', 'docs/vouchers.md');
  await page.getByText('"src/legacy/receipt.ts"').waitFor();
  yield 'changes';
  for (const choice of ['Rename project', 'Delete project']) {
    await button(page, 'Project options for Shop').click();
    await menuItem(page, choice).click();
    await dialog(page).waitFor();
    yield choice.toLowerCase();
    await closeDialog(page);
  }
  yield* panelScreens(page);
  await button(page, 'Switch to TUI').click();
  await dialog(page).waitFor();
  yield "question before the agent's terminal interface";
  await dialog(page).getByRole('button', { name: 'Switch to TUI' }).click();
  await page.getByRole('textbox', { name: 'Terminal input' }).and(page.locator(':focus')).waitFor();
  yield "agent's terminal interface";
}

async function* panelScreens(page: Page): AsyncGenerator<string> {
  await button(page, 'Open new tab').click();
  await page.getByRole('menuitem').first().waitFor();
  yield 'new tab menu';
  await menuItem(page, 'Terminal').click();
  await page.getByRole('textbox', { name: 'Terminal input' }).and(page.locator(':focus')).waitFor();
  // Programs choose these colours without knowing the theme: yellow, magenta and cyan.
  await page.keyboard.type(String.raw`printf '\033[33m%s \033[35m%s \033[36m%s\033[0m\n' $((6*7)) pink sky`);
  await page.keyboard.press('Enter');
  await pane(page).getByText('42', { exact: true }).waitFor();
  yield 'terminal';
  await button(page, 'Open new tab').click();
  await menuItem(page, 'Browser').click();
  yield 'browser tab';
  await button(page, 'Files').click();
  await button(page, 'src').click();
  await button(page, 'cart.ts').waitFor();
  yield 'files';
  await button(page, 'cart.ts').dblclick();
  await pane(page).locator('.view-line').first().waitFor();
  await button(page, 'README.md').click();
  await pane(page).getByRole('heading', { name: 'Shop' }).waitFor();
  await button(page, 'Files').click();
  yield 'preview';
  await page.getByRole('tab', { name: 'cart.ts' }).click();
  yield 'code file';
}

async function* designScreens(page: Page): AsyncGenerator<string> {
  await switchMode(page, 'Design');
  await promptField(page).waitFor();
  yield 'new artifact';
  await send(page, '/script design');
  await page.locator('iframe').first().waitFor();
  await turnEnded(page);
  yield 'design';
}

const SECTIONS = [
  'General',
  'Chat',
  'Code',
  'Remote workspaces',
  'Account',
  'Notifications',
  'Updates',
  'Skills',
  'Connectors',
  'MCP Servers',
];

async function* settingsScreens(page: Page): AsyncGenerator<string> {
  await button(page, 'Open settings').click();
  for (const section of SECTIONS) {
    await button(page, section).click();
    yield `settings, ${section}`;
  }
  await button(page, 'Add MCP server').click();
  yield 'settings, new server';
  await button(page, 'Cancel').click();
  await button(page, 'General').click();
  await button(page, 'Import…').click();
  await button(page, 'Continue').click();
  await page.getByRole('checkbox', { name: 'Import skills' }).waitFor();
  yield 'import';
}

/** Yields the name of each screen while it is open. */
export async function* walkScreens(page: Page): AsyncGenerator<string> {
  yield* chatScreens(page);
  yield* dialogs(page);
  yield* codeScreens(page);
  yield* designScreens(page);
  yield* settingsScreens(page);
}

/** Does the same for the first run, when nobody is signed in. */
export async function* walkFirstRun(page: Page): AsyncGenerator<string> {
  await button(page, 'Sign in with Vexel SSO').waitFor();
  yield 'sign-in';
  await button(page, 'Sign in with Vexel SSO').click();
  await button(page, 'Skip').waitFor();
  yield 'first import';
  await button(page, 'Skip').click();
  await button(page, 'Get started').waitFor();
  yield 'preferences';
}
