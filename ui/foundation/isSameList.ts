// Compares lists by their items' identity, to skip work whose inputs haven't changed.

export const isSameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((item, index) => item === b[index]);
