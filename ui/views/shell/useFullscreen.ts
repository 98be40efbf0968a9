// Whether the window is in full screen, and a function to toggle it.
import { useCallback, useEffect, useState } from 'react';
import type { MainEvent } from '@/bridge/events';
import { ipc } from '@/ui/foundation/ipc';
import { useMainEvents } from '@/ui/foundation/useMainEvents';

export function useFullscreen() {
  const [isFullscreen, setIsFullscreen] = useState(false);
  useMainEvents(
    useCallback((event: MainEvent) => {
      if (event.type === 'fullscreenChanged') setIsFullscreen(event.isFullscreen);
    }, []),
  );
  useEffect(() => {
    let gone = false;
    ipc.isFullScreen().then(
      (answer) => !gone && setIsFullscreen(answer),
      () => {},
    );
    return () => {
      gone = true;
    };
  }, []);
  return { isFullscreen, toggle: () => void ipc.toggleFullscreen().catch(() => {}) };
}
