// Elements that float in the window's lower right corner would cover the composer's Stop and Send buttons. They report
// their height here, and the conversation leaves that much room below its composer.
import { create } from 'zustand';

const useCornerHeight = create<number>(() => 0);

/** The `ref` for an element that floats there. */
export function occupyCorner(element: HTMLElement): () => void {
  const resizes = new ResizeObserver(() => useCornerHeight.setState(element.offsetHeight));
  resizes.observe(element);
  return () => {
    resizes.disconnect();
    useCornerHeight.setState(0);
  };
}

/** In a low window this space shrinks before anything else does. */
export function CornerRoom() {
  const height = useCornerHeight();
  return <div style={{ height: height && height + 4 }} className="shrink-1000000 transition-[height] duration-200" />;
}
