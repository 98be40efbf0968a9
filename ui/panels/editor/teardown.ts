// An editor that cannot be cleared away is no reason to take the screen down with it.
import { reportError } from '@/ui/foundation/telemetry/crashReporting';

export function reportCodeEditorTeardownError(error: unknown, surface: string): void {
  console.error(`[${surface}] The editor failed to tear down`, error);
  reportError(error, undefined, { failure: 'editor-teardown', surface });
}
