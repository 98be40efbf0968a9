// An editor that cannot be cleared away is no reason to take the screen down with it.

export function reportCodeEditorTeardownError(error: unknown, surface: string): void {
  console.error(`[${surface}] The editor failed to tear down`, error);
}
