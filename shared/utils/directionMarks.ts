// Makes invisible marks that change the direction of text visible. They can make a command look like a comment, and a
// program's name like that of a picture.

/** For every text from outside that the user reads before a decision. Each mark becomes an escape such as `\u202e`. */
export const showDirectionMarks = (text: string): string =>
  text.replace(/\p{Bidi_Control}/gu, (mark) => `\\u${mark.charCodeAt(0).toString(16).padStart(4, '0')}`);
