// The code editor's library, with only the features and languages that the panels use. It is large, so nothing that the
// page loads on startup may import this file.
import 'monaco-editor/features/clipboard/register';
import 'monaco-editor/features/codeEditor/register';
import 'monaco-editor/features/codicon/register';
import 'monaco-editor/features/contextmenu/register';
import 'monaco-editor/features/diffEditor/register';
import 'monaco-editor/features/find/register';
import 'monaco-editor/features/longLinesHelper/register';
import 'monaco-editor/languages/definitions/cpp/register';
import 'monaco-editor/languages/definitions/css/register';
import 'monaco-editor/languages/definitions/dockerfile/register';
import 'monaco-editor/languages/definitions/go/register';
import 'monaco-editor/languages/definitions/html/register';
import 'monaco-editor/languages/definitions/ini/register';
import 'monaco-editor/languages/definitions/java/register';
import 'monaco-editor/languages/definitions/javascript/register';
import 'monaco-editor/languages/definitions/less/register';
import 'monaco-editor/languages/definitions/markdown/register';
import 'monaco-editor/languages/definitions/python/register';
import 'monaco-editor/languages/definitions/rust/register';
import 'monaco-editor/languages/definitions/scss/register';
import 'monaco-editor/languages/definitions/shell/register';
import 'monaco-editor/languages/definitions/sql/register';
import 'monaco-editor/languages/definitions/typescript/register';
import 'monaco-editor/languages/definitions/xml/register';
import 'monaco-editor/languages/definitions/yaml/register';
import './editor.css';
import { editor, languages } from 'monaco-editor/editor';
import EditorWorker from 'monaco-editor/editor/editor.worker?worker';
// @ts-expect-error The library declares no types for it.
import { createTokenizationSupport } from 'monaco-editor/languages/features/json/tokenization';
import { onScreenReader } from '../screenReader';

// By default, menus are part of the editor that has the focus, where a diff's row or the panel could clip them. They
// get a container of their own, whose class gives them the theme's colours. This has to happen here, because the
// library accepts no services after its first use.
const menus = document.body.appendChild(document.createElement('div'));
menus.className = 'monaco-component';
const never = () => ({ dispose() {} });
const layoutService = {
  mainContainer: menus,
  activeContainer: menus,
  containers: [menus],
  getContainer: () => menus,
  onDidAddContainer: never,
  onDidLayoutContainer: never,
};
editor.create(document.createElement('div'), { model: null }, { layoutService }).dispose();

// Setting this option on one editor sets it for all of them.
onScreenReader(document.body, () => {
  editor.create(document.createElement('div'), { model: null, accessibilitySupport: 'on' }).dispose();
});

// A click on a button of the search keeps the focus in the search's field. Otherwise, what the user types next would go
// to the composer, and Enter would send it.
document.addEventListener('mousedown', (event) => {
  const { target } = event;
  const isButton = target instanceof Element && target.closest('.find-widget :is([role="button"], [role="checkbox"])');
  // From the composer, the button takes the focus, so that Enter goes to the next match and doesn't send half a prompt.
  if (isButton && document.activeElement?.matches('.find-widget textarea')) event.preventDefault();
});

// This worker compares the two versions in a diff.
self.MonacoEnvironment = { getWorker: () => new EditorWorker() };

// JSON's own registration would load a language service with a worker, but only the colours are needed here.
languages.register({ id: 'json' });
const json = createTokenizationSupport(true) as languages.TokensProvider;
languages.setTokensProvider('json', {
  getInitialState: () => json.getInitialState(),
  // The other languages leave lines of this length without colours, too. With them, drawing one freezes the page.
  tokenize: (line, state) =>
    line.length < 20_000 ? json.tokenize(line, state) : { tokens: [{ startIndex: 0, scopes: '' }], endState: state },
});

// The editor measures characters only once. If the font is loaded later, all characters would be in the wrong place.
void document.fonts.load('12px "Geist Mono Variable"').then(() => editor.remeasureFonts());

export { editor };
