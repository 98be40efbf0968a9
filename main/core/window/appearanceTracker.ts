// Follows the operating system's light or dark mode, and notifies the page once for each change.
import type { Emit } from '@/bridge/events';
import type { Appearance, AppearanceName } from '@/shell/contract';

export interface AppearanceTracker {
  getAppearance(): AppearanceName;
  start(): void;
  dispose(): void;
}

export function createAppearanceTracker(emit: Emit, appearance: Appearance): AppearanceTracker {
  let current: AppearanceName | undefined;
  let unsubscribe: (() => void) | undefined;
  return {
    getAppearance: () => appearance.get(),
    start() {
      if (unsubscribe) return;
      current = appearance.get();
      unsubscribe = appearance.on('change', (next) => {
        if (next === current) return;
        current = next;
        emit({ type: 'appearanceChanged', appearance: next });
      });
    },
    dispose() {
      unsubscribe?.();
      unsubscribe = undefined;
    },
  };
}
