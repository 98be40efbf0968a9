// Recognises the letter of a keyboard shortcut on every keyboard.

/** Returns the key in lower case. On a non-Latin keyboard, this is the Latin letter at the same position. */
export function latinKey({ key, code }: { key: string; code: string }): string {
  const letter = /^Key([A-Z])$/.exec(code)?.[1];
  return (letter && key.charCodeAt(0) > 127 ? letter : key).toLowerCase();
}
