// Reports an error while an editor is being removed, so that the rest of the page continues to work.
import { reportError } from '@/ui/foundation/telemetry/crashReporting';

export function reportCodeEditorTeardownError(error: unknown, surface: string): void {
  console.error(`[${surface}] The editor failed to tear down`, error);
  reportError(error, undefined, { failure: 'editor-teardown', surface });
}
