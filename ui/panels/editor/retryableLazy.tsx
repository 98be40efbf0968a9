// Like React's `lazy`, but loads a component again if that has failed. React itself keeps the failure for as long as the
// page exists, so "Retry" would show it again.
import { type ComponentType, lazy } from 'react';

const failed = new Set<() => void>();

/** Call this after a failure has been shown. The failed components are loaded again when they are next rendered. */
export function forgetFailedLoads(): void {
  for (const renew of failed) renew();
  failed.clear();
}

export function retryableLazy<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  const create = () =>
    lazy(() =>
      load().then(
        (component) => ({ default: component }),
        (error: unknown) => {
          failed.add(() => (Loaded = create()));
          throw error;
        },
      ),
    );
  let Loaded: ComponentType<Props> = create();
  return (props) => <Loaded {...props} />;
}
