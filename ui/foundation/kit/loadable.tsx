// Loads the code of a component when the component is first shown. Use this instead of React's `lazy` where the user can
// retry after a failure.
import { type ComponentType, useEffect, useState } from 'react';

/**
 * The returned component renders nothing until its code has loaded. If that fails, it tries again the next time it is
 * mounted. It doesn't suspend, because React shows a component that replaces a fallback only after 300 ms.
 */
export function loadable<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let loaded: ComponentType<Props> | undefined;
  async function fetchPart(): Promise<void> {
    loaded ??= await load();
    // A damaged file may contain no component.
    if (!loaded) throw new Error('Part of the application is damaged. Reinstall it.');
  }

  function Loadable(props: Props) {
    const [Part, setPart] = useState(() => loaded);
    useEffect(() => {
      if (Part) return;
      fetchPart().then(
        () => setPart(() => loaded),
        (error: unknown) =>
          // Throw the error during rendering, so that it reaches the nearest error boundary.
          setPart(() => {
            throw error;
          }),
      );
    }, [Part]);
    return Part && <Part {...props} />;
  }
  return Object.assign(Loadable, { fetchPart });
}
