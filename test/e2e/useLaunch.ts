// Starts the application for the tests of a file.
import { afterEach } from 'vitest';
import { type Application, launch, type LaunchOptions } from './application';

/** Call it once in a file. What the given function starts ends with its test, also with one that fails. */
export function useLaunch(): (options: LaunchOptions) => Promise<Application> {
  const started: Application[] = [];
  afterEach(() => Promise.all(started.splice(0).map((app) => app.quit())));
  return async (options) => {
    const app = await launch(options);
    started.push(app);
    return app;
  };
}
