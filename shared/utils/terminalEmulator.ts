// What the terminal in the page has in common with its copy in the main process. If they interpreted a program's output
// differently, a view that opens again would show something else than before.

export const EMULATOR_OPTIONS = {
  scrollback: 5000,
  // Otherwise the library logs a line for each byte of a binary file that it can't interpret.
  logLevel: 'off',
  // Allows functions that the library may still change.
  allowProposedApi: true,
} as const;
