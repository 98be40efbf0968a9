// Starts the application for the tests of a file.
import { afterEach } from 'vitest';
import { type Application, launch, type LaunchOptions } from './application';

/** Call this once per file. Applications that the returned function starts exit after the test, even if it fails. */
export function useLaunch(): (options: LaunchOptions) => Promise<Application> {
  const started: Application[] = [];
  afterEach(() => Promise.all(started.splice(0).map((app) => app.quit())));
  return async (options) => {
    const app = await launch(options);
    started.push(app);
    return app;
  };
}
