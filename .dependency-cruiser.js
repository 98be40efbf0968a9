// Who may import whom; `npm run lint` checks it, types included. docs/architecture.md tells what lives where.

// The floors, from the top. A name imports only itself and the floors below, not its neighbours on the same floor.
const FLOORS = {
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

const APPLICATION = '^(main|ui|shell|bridge|shared)/';

/** Tests and their helpers may reach upwards. */
const TESTS = '\\.test\\.tsx?$|/testing/';

const within = (half, names) => `^${half}/(${names.join('|')})(/|$)`;

const forbid = (name, from, to, comment) => ({ name, severity: 'error', from, to, comment });

const floorRules = (half, floors) => [
  ...floors.flatMap((names, level) =>
    names.map((name) =>
      forbid(
        `floor-${half}-${name}`,
        { path: within(half, [name]), pathNot: TESTS },
        { path: `^${half}/`, pathNot: within(half, [name, ...floors.slice(level + 1).flat()]) },
        `${half}/${name} imports only from the floors below it. Move what it needs down, or let it declare a small ` +
          'interface of its own and hand it the thing from above. The floors are in docs/architecture.md.',
      ),
    ),
  ),
  forbid(
    `no-floor-${half}`,
    { path: `^${half}/`, pathNot: within(half, floors.flat()) },
    {},
    'This file stands on no floor. Move it into one, or add its folder to .dependency-cruiser.js and docs/architecture.md.',
  ),
];

const MEET = 'The page and the main process must not reach each other: meet in shared/ or bridge/.';
const NO_NODE = 'This code runs in the page, which has no Node.js: ask the main process through an operation.';

export default {
  forbidden: [
    ...Object.entries(FLOORS).flatMap(([half, floors]) => floorRules(half, floors)),
    forbid(
      'no-circle',
      {},
      { circular: true },
      'These files import each other in a circle. Move what they share into a file of its own, or into the lower one.',
    ),
    forbid(
      'outside-the-application',
      { path: APPLICATION, pathNot: TESTS },
      { pathNot: [APPLICATION, '^node_modules/', '^package\\.json$'], dependencyTypesNot: ['core'] },
      'The application is made of main/, ui/, shell/, bridge/ and shared/ alone: move what it needs into one of them.',
    ),
    forbid(
      'test-code-in-application',
      { path: APPLICATION, pathNot: TESTS },
      { path: TESTS, pathNot: '^node_modules/' },
      'Only tests import tests and their helpers: move what the application needs out of there.',
    ),
    forbid('main-to-page', { path: '^main/' }, { path: '^(ui|shell/page|bridge/page)/' }, MEET),
    forbid('page-to-main', { path: '^ui/', pathNot: TESTS }, { path: '^main/' }, MEET),
    forbid('page-to-shell', { path: '^ui/' }, { path: '^shell/' }, MEET),
    forbid(
      'common-ground',
      { path: '^(shared|bridge)/', pathNot: [TESTS, '^bridge/page/'] },
      { path: '^(main|ui|shell)/' },
      'Both halves stand on shared/ and bridge/, so these know neither: move what they need into shared/.',
    ),
    forbid('bridge-script', { path: '^bridge/page/' }, { path: '^(main|ui)/' }, MEET),
    forbid(
      'shell-to-application',
      { path: '^shell/', pathNot: TESTS },
      { path: '^(main|ui)/' },
      'The shell knows no application: offer it through shell/contract.ts.',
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
      'Only the entry knows which program draws the window: use shell/contract.ts.',
    ),
    forbid(
      'not-found',
      {},
      { couldNotResolve: true },
      'This import leads nowhere, so no rule can be checked for it: mend its path.',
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
