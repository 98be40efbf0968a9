// Makes invisible characters visible. They could hide half of a command, or make it look like a comment.

/**
 * Characters that the browser draws as nothing or as a blank space. Some fonts do so with unassigned characters, which
 * include emoji that are newer than the browser. The last few characters have no property in common.
 */
const INVISIBLE =
  /(?![ \t\n\p{Extended_Pictographic}])[\p{Control}\p{Separator}\p{Default_Ignorable_Code_Point}\p{Unassigned}\u2800\ufff9-\ufffc\u{13441}\u{13442}\u{1d159}]/u;

/**
 * Ordinary text contains some of these characters. Each pattern ends with one, and requires a visible character next to
 * it, so that a row of them can't hide anything.
 */
const ORDINARY = [
  // Line breaks of Windows, even if the text is a single line of a file.
  /\r(?=\n|$)/,
  // Between the letters of a word, and between words without a space: scripts from Arabic to Khmer.
  /[\u0600-\u17ff][\u200b-\u200d]/,
  // Variants of Mongolian letters.
  /[\u1820-\u18aa][\u180b-\u180f]/,
  // Emoji: their colourful form, keycaps, groups such as families, and the flags of Scotland and Wales.
  /\p{Extended_Pictographic}[\ufe0e\ufe0f]/u,
  /[#*\d]\ufe0f(?=\u20e3)/,
  /[\p{Extended_Pictographic}\p{Emoji_Modifier}\ufe0f]\u200d(?=\p{Extended_Pictographic})/u,
  /\u{1f3f4}[\u{e0061}-\u{e007f}]{1,6}/u,
  // French punctuation and dashes, but not in "« #" and "a !=b", which a shell reads differently.
  /«[\u00a0\u202f](?!#)/,
  /[\u00a0\u202f](?=[:;!?»%–—](?!=))/,
  // After numbers, abbreviations and foreign words: "10 000", "5 €", "z. B.". After an English word, it could deceive: in
  // a shell, "exit 1" would be the name of an unknown command, and the next one would run.
  /(?:[\d\p{Currency_Symbol}]|\p{Letter}\.|\P{ASCII})[\u00a0\u202f](?=[\p{Letter}\p{Number}\p{Currency_Symbol}°])/u,
  // Japanese and Chinese: spaces, and variants of a character in names.
  /\u3000(?=[\u3001-\u9fff\uff01-\uff5e])/,
  /\p{Script=Han}[\u{e0100}-\u{e01ef}]/u,
];

const HIDING = `${INVISIBLE.source}(?<!${ORDINARY.map(({ source }) => source).join('|')})`;
const EACH = new RegExp(HIDING, 'gu');
const ROWS = new RegExp(`((?:${HIDING})+)`, 'u');

function escapeCharacter(character: string): string {
  const code = character.codePointAt(0)!.toString(16);
  return code.length > 4 ? `\\u{${code}}` : `\\u${code.padStart(4, '0')}`;
}

/**
 * Use this for external text that the user bases a decision on. Each character that could hide something becomes an
 * escape such as `\u202e`.
 */
export const showInvisibleCharacters = (text: string): string => text.replace(EACH, escapeCharacter);

/** Splits the text before and after each row of such characters. Every second piece is a row. */
export const splitAtInvisibleCharacters = (text: string): string[] => text.split(ROWS);
