// Helpers for store updates. They return the existing value if nothing changes, so that no subscriber is notified.
import { shallow } from 'zustand/shallow';

/** For arrays and plain objects. Their values are compared by identity. */
export const keepEqual = <T>(known: T, fresh: T): T => (shallow(known, fresh) ? known : fresh);

/** For `set`: returns the state itself if the update contains nothing new. */
export const changesOf = <S extends object>(state: S, update: Partial<S>): S | Partial<S> =>
  (Object.keys(update) as (keyof S)[]).every((key) => Object.is(update[key], state[key])) ? state : update;

export const withEntry = <T>(map: Record<string, T>, key: string, value: T): Record<string, T> =>
  map[key] === value ? map : { ...map, [key]: value };

export function withoutKeys<T>(map: Record<string, T>, keys: readonly string[]): Record<string, T> {
  if (!keys.some((key) => key in map)) return map;
  const rest = { ...map };
  for (const key of keys) delete rest[key];
  return rest;
}
