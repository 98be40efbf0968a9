// Rules for imports, including those of types. `npm run lint` checks them. docs/architecture.md describes the folders.

// The layers, from the top. A folder may import from itself and from lower layers, but not from others in its layer.
const LAYERS = {
  main: [
    ['main.ts'],
    ['app'],
    ['ipc'],
    ['connectors'],
    ['scheduled'],
    ['messageSender'],
    ['orchestration'],
    ['remote'],
    ['sessionProvider'],
    ['sessions', 'workspace'],
    ['core'],
  ],
  ui: [
    ['main.tsx'],
    ['views'],
    ['settings', 'panels'],
    ['previews'],
    ['timeline'],
    ['composer'],
    ['components'],
    ['foundation'],
    ['theme.css', 'public'],
  ],
};

/**
 * An import from one of these folders to any other, such as test/, breaks
 * `outside-the-application` unless it leads to a package, package.json or a built-in module.
 */
const APPLICATION = '^(main|ui|shell|bridge|shared)/';

/** Tests and their helpers may import from higher layers. */
const TESTS = '\\.test\\.tsx?$|/testing/';

/**
 * Matches whole names directly under a side. `within('main', ['app'])` gives `^main/(app)(/|$)`,
 * which matches main/app/x.ts but not main/application.ts.
 */
const within = (side, names) => `^${side}/(${names.join('|')})(/|$)`;

/**
 * With severity `error`, a violation fails the check instead of only warning. An empty `from` or
 * `to` matches everything.
 */
const forbid = (name, from, to, comment) => ({ name, severity: 'error', from, to, comment });

/**
 * Makes one rule for each name, plus one for files outside the layers. A layer rule reports a
 * target on the same side unless it is in the folder itself or in `layers.slice(level + 1)`. So
 * main/sessions may import from itself and main/core, but not from main/workspace, which shares
 * its level. Imports that leave the side don't match `to.path` and are left to the rules below.
 * The last rule has an empty `to`, so it reports any import made by a file that no layer lists.
 */
const layerRules = (side, layers) => [
  ...layers.flatMap((names, level) =>
    names.map((name) =>
      forbid(
        `layer-${side}-${name}`,
        { path: within(side, [name]), pathNot: TESTS },
        { path: `^${side}/`, pathNot: within(side, [name, ...layers.slice(level + 1).flat()]) },
        `${side}/${name} may import only from lower layers. Move what it needs down, or declare a small interface ` +
          'here that a higher layer implements and passes in. docs/architecture.md lists the layers.',
      ),
    ),
  ),
  forbid(
    `no-layer-${side}`,
    { path: `^${side}/`, pathNot: within(side, layers.flat()) },
    {},
    "This file isn't in any layer. Move it into one, or add its folder to .dependency-cruiser.js and docs/architecture.md.",
  ),
];

const USE_SHARED =
  'The page and the main process must not import from each other. Move the common code to shared/ or bridge/.';
/**
 * Shown for Node's built-in modules. Their dependency type is called `core`, which has nothing to
 * do with the folder main/core.
 */
const NO_NODE = 'This code runs in the page, which has no Node.js. Use an operation of the main process instead.';

/**
 * The rules are checked independently, and each decides whether tests are exempt: a test in ui/
 * may import from main/, but not from shell/. `tsPreCompilationDeps` makes imports count that
 * vanish when TypeScript is compiled, such as those of types. `doNotFollow` keeps packages as
 * targets without examining their own imports.
 */
export default {
  forbidden: [
    ...Object.entries(LAYERS).flatMap(([side, layers]) => layerRules(side, layers)),
    forbid(
      'no-cycle',
      {},
      { circular: true },
      'These files import each other. Move the common code to a separate file or to the lower one.',
    ),
    forbid(
      'outside-the-application',
      { path: APPLICATION, pathNot: TESTS },
      { pathNot: [APPLICATION, '^node_modules/', '^package\\.json$'], dependencyTypesNot: ['core'] },
      'The application consists only of main/, ui/, shell/, bridge/ and shared/. Move what it needs to one of them.',
    ),
    forbid(
      'test-code-in-application',
      { path: APPLICATION, pathNot: TESTS },
      { path: TESTS, pathNot: '^node_modules/' },
      'Only tests may import tests and their helpers. Move what the application needs to another file.',
    ),
    forbid('main-to-page', { path: '^main/' }, { path: '^(ui|shell/page|bridge/page)/' }, USE_SHARED),
    forbid('page-to-main', { path: '^ui/', pathNot: TESTS }, { path: '^main/' }, USE_SHARED),
    forbid('page-to-shell', { path: '^ui/' }, { path: '^shell/' }, USE_SHARED),
    forbid(
      'shared-code',
      { path: '^(shared|bridge)/', pathNot: [TESTS, '^bridge/page/'] },
      { path: '^(main|ui|shell)/' },
      'Both sides use shared/ and bridge/, so these must not import from either. Move what they need to shared/.',
    ),
    forbid('bridge-script', { path: '^bridge/page/' }, { path: '^(main|ui)/' }, USE_SHARED),
    forbid(
      'shell-to-application',
      { path: '^shell/', pathNot: TESTS },
      { path: '^(main|ui)/' },
      'The shell must not depend on the application. Offer what the application needs through shell/contract.ts.',
    ),
    forbid(
      'node-in-page',
      { path: '^(ui|shared|bridge|shell/page)/', pathNot: TESTS },
      { dependencyTypes: ['core'] },
      NO_NODE,
    ),
    forbid(
      'behind-the-contract',
      { path: '^(main|bridge)/', pathNot: '^main/main\\.ts$' },
      { path: '^shell/chromium/' },
      'Only main/main.ts may know which program draws the window. Use shell/contract.ts.',
    ),
    forbid(
      'not-found',
      {},
      { couldNotResolve: true },
      'The imported file was not found, so no rule can be checked. Correct the path.',
    ),
  ],
  options: {
    tsPreCompilationDeps: true,
    tsConfig: { fileName: 'tsconfig.json' },
    doNotFollow: { path: 'node_modules' },
    enhancedResolveOptions: { exportsFields: ['exports'], conditionNames: ['import', 'types', 'default'] },
    skipAnalysisNotInRules: true,
  },
};
