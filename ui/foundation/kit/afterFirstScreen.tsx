// For the parts of the page that the first screen does without. Their code is fetched once that screen is drawn, so that
// nobody waits for it later. What only few people open is better left to React's `lazy`.
import { type ComponentType, useEffect, useState } from 'react';

const fetchers: (() => Promise<unknown>)[] = [];

/** Draws nothing until its code has arrived, and then at once: what replaces a fallback, React holds back for 300 ms. */
export function afterFirstScreen<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let loaded: ComponentType<Props> | undefined;
  let loading: Promise<void> | undefined;
  const fetchPart = () =>
    (loading ??= load().then((part) => {
      loaded = part;
    }));
  fetchers.push(fetchPart);

  return function AfterFirstScreen(props: Props) {
    const [Part, setPart] = useState(() => loaded);
    useEffect(() => {
      if (Part) return;
      fetchPart().then(
        () => setPart(() => loaded),
        (error: unknown) =>
          // Thrown while rendering, it reaches the screen's error boundary.
          setPart(() => {
            throw error;
          }),
      );
    }, [Part]);
    return Part && <Part {...props} />;
  };
}

/** A part that could not be fetched fails when it is drawn. */
export const fetchParts = (): Promise<unknown> => Promise.allSettled(fetchers.map((fetchPart) => fetchPart()));
