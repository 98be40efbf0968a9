// Unit tests are next to their source files. The end-to-end tests in test/e2e drive the real window.
import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

// With "production", which the developer may have set, React and Vite omit what the tests need.
process.env.NODE_ENV = 'test';

const alias = { '@': fileURLToPath(new URL('.', import.meta.url)).replace(/\/$/, '') };

/** The slowest files start first. Otherwise the run might have to wait for one of them at the end. */
const LONG_FILES =
  /\/(lifecycle|signIn|growingTree|chatMemory|turns|reopening|packaged|accessibility|start|previews|quitting|workingDay)\.test/;

class LongFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => LONG_FILES.test(moduleId);
    return (await super.sort(files)).toSorted((a, b) => Number(isLong(b)) - Number(isLong(a)));
  }
}

/**
 * Tests of the page that need their own process. In the contexts of the other tests (`vmForks`), long computations are
 * slow, and byte arrays belong to other classes.
 */
const UI_IN_PROCESSES = [
  'ui/components/markdown/{Markdown,growingTree}.test.*',
  'ui/foundation/session/reopened.test.ts',
  'ui/foundation/telemetry/crashClient.test.ts',
];

/** With a single worker, Vitest would pass the mocks of one file on to the next. */
const maxWorkers = Math.max(2, availableParallelism() - 1);

export default defineConfig({
  resolve: { alias },
  test: {
    // Some tests compare git's messages, which would otherwise be in the developer's language.
    env: { LC_ALL: 'C.UTF-8', LANGUAGE: 'en' },
    // Output of the code under test is shown only for failed tests.
    silent: 'passed-only',
    // These timeouts only end tests that hang. They are far longer than a busy machine needs, so that no
    // test depends on its speed.
    testTimeout: 600_000,
    hookTimeout: 600_000,
    expect: { poll: { timeout: 60_000, interval: 10 } },
    sequence: { sequencer: LongFilesFirst },
    maxWorkers,
    projects: [
      {
        extends: true,
        test: {
          name: 'main',
          include: ['{main,shell,bridge,shared,test/doubles,scripts}/**/*.test.ts', ...UI_IN_PROCESSES],
          exclude: ['**/page/**'],
          environment: 'node',
        },
      },
      {
        extends: true,
        test: {
          name: 'ui',
          include: ['ui/**/*.test.{ts,tsx}', '{shell,bridge}/page/**/*.test.ts'],
          exclude: UI_IN_PROCESSES,
          environment: 'happy-dom',
          // Each worker loads the libraries once and gives each file a new context. That takes half as
          // long as a new process.
          pool: 'vmForks',
          setupFiles: [
            'test/support/testingLibraryTimeout.ts',
            'test/support/finishImports.ts',
            'test/support/unsentPrompts.ts',
          ],
        },
      },
      {
        extends: true,
        test: {
          name: 'e2e',
          include: ['test/e2e/**/*.test.ts'],
          environment: 'node',
          // Each test keeps more than one core busy, because it starts a browser and an agent.
          maxWorkers: Math.min(5, maxWorkers),
          // Each worker loads the modules only once, which saves several seconds per file.
          isolate: false,
          // Projects with different numbers of workers can't run at the same time.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
