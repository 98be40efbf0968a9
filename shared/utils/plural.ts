// Nouns that follow a number.

/** Returns the noun alone, with an "s" unless the number is 1. */
export const plural = (count: number, noun: string): string => (count === 1 ? noun : `${noun}s`);

/** Returns the number and the noun, such as "1 file" or "2 files". */
export const counted = (count: number, noun: string): string => `${count} ${plural(count, noun)}`;
