/** For `set`: the state itself when the update brings nothing new, so that no subscriber is called for it. */
export const changesOf = <S extends object>(state: S, update: Partial<S>): S | Partial<S> =>
  (Object.keys(update) as (keyof S)[]).every((key) => Object.is(update[key], state[key])) ? state : update;
