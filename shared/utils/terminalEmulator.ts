// What the terminal in the page has in common with its copy in the main process. If they interpreted a program's output
// differently, a view that opens again would show something else than before.
import { Unicode11Addon } from '@xterm/addon-unicode11';
import type { IUnicodeVersionProvider, Terminal } from '@xterm/xterm';

export const EMULATOR_OPTIONS = {
  // Otherwise the library logs a line for each byte of a binary file that it can't interpret.
  logLevel: 'off',
  // Allows functions that the library may still change.
  allowProposedApi: true,
} as const;

/** Without the halves of flags, which are one column wide each. */
const WIDE_EMOJI = /(?!\p{Regional_Indicator})\p{Emoji_Presentation}/u;
const A_WIDE_EMOJI = 0x1f600;

/**
 * Makes emoji as wide as shells expect: the sum of the characters that an emoji consists of. Otherwise, the shell would
 * erase other text than the user sees it erase.
 */
export function widenEmoji(unicode: Terminal['unicode']): void {
  const register = (known: IUnicodeVersionProvider) => {
    // The library's table lacks newer emoji, so they get the properties of an older one.
    const alike = (code: number) =>
      code > 0xffff && WIDE_EMOJI.test(String.fromCodePoint(code)) ? A_WIDE_EMOJI : code;
    unicode.register({
      version: 'emoji',
      wcwidth: (code) => known.wcwidth(alike(code)),
      charProperties: (code, preceding) => known.charProperties(alike(code), preceding),
    });
  };
  // The library's addon needs nothing else of a terminal.
  new Unicode11Addon().activate({ unicode: { register } } as Terminal);
  unicode.activeVersion = 'emoji';
}
