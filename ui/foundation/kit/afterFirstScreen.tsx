// Loads components that the first screen doesn't need right after that screen has been rendered, so that the user never
// waits for them. Use React's `lazy` instead for components that most users never open.
import { type ComponentType, useEffect, useState } from 'react';

const fetchers: (() => Promise<unknown>)[] = [];

/**
 * The returned component renders nothing until its code has loaded. It doesn't suspend, because React shows a component
 * that replaces a fallback only after 300 ms.
 */
export function afterFirstScreen<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let loaded: ComponentType<Props> | undefined;
  let loading: Promise<void> | undefined;
  const fetchPart = () =>
    (loading ??= load().then((part) => {
      // A damaged file may contain no component.
      if (!part) throw new Error('Part of the application is damaged. Reinstall it.');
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
          // Throw the error during rendering, so that it reaches the screen's error boundary.
          setPart(() => {
            throw error;
          }),
      );
    }, [Part]);
    return Part && <Part {...props} />;
  };
}

/** Never rejects: a component that could not be loaded throws the error when it is rendered. */
export const fetchParts = (): Promise<unknown> => Promise.allSettled(fetchers.map((fetchPart) => fetchPart()));
