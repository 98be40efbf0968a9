// Unit tests stand beside their source; the end-to-end tests in test/e2e drive the real window.
import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

const alias = { '@': fileURLToPath(new URL('.', import.meta.url)).replace(/\/$/, '') };

/** These take longest. If one of them began last, a run would wait for it alone. */
const LONG_FILES =
  /\/(lifecycle|signIn|growingTree|chatMemory|turns|reopening|packaged|accessibility|start|previews|quitting|workingDay)\.test/;

class LongFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => LONG_FILES.test(moduleId);
    return (await super.sort(files)).toSorted((a, b) => Number(isLong(b)) - Number(isLong(a)));
  }
}

/** Tests of `ui` that need a process of their own, since a context is slow at long computations and has its own bytes. */
const UI_IN_PROCESSES = [
  'ui/components/markdown/{Markdown,growingTree}.test.*',
  'ui/foundation/session/reopened.test.ts',
  'ui/foundation/telemetry/crashClient.test.ts',
];

export default defineConfig({
  resolve: { alias },
  test: {
    // What the code under test prints is shown for failed tests only.
    silent: 'passed-only',
    // These only end what hangs. They are far more than a busy machine needs, so that no test measures its speed.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000, interval: 10 } },
    sequence: { sequencer: LongFilesFirst },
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
          // A worker loads the libraries once and gives each file a new context, which takes half the time of a new process.
          pool: 'vmForks',
          setupFiles: 'test/support/patience.ts',
        },
      },
      {
        extends: true,
        test: {
          name: 'e2e',
          include: ['test/e2e/**/*.test.ts'],
          environment: 'node',
          maxWorkers: 5,
          // A worker loads the modules once, not again for each of its files, which would cost seconds every time.
          isolate: false,
          // Projects with different numbers of workers cannot run side by side.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
