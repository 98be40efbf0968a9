// Loads components that the first screen doesn't need right after that screen has been rendered, so that the user never
// waits for them. Use React's `lazy` instead for components that most users never open.
import type { ComponentType } from 'react';
import { loadable } from './loadable';

const fetchers: (() => Promise<void>)[] = [];

export function afterFirstScreen<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  const Part = loadable(load);
  fetchers.push(Part.fetchPart);
  return Part;
}

/** Never rejects: a component that could not be loaded throws the error when it is rendered. */
export const fetchParts = (): Promise<unknown> => Promise.allSettled(fetchers.map((fetchPart) => fetchPart()));
