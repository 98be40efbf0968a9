// Makes invisible characters that change the direction of text visible. They could make a command look like a comment,
// or a program look like an image.

/** Use this for external text that the user bases a decision on. Each mark becomes an escape such as `\u202e`. */
export const showInvisibleCharacters = (text: string): string =>
  text.replace(/\p{Bidi_Control}/gu, (mark) => `\\u${mark.charCodeAt(0).toString(16).padStart(4, '0')}`);
