// Which of the editor's languages a file is in, by its name.

const BY_EXTENSION: Readonly<Record<string, string>> = {};

/** "plaintext" for every other file. */
export const detectLanguage = (filePath: string): string => BY_EXTENSION[filePath] ?? 'plaintext';
