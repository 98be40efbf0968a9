// A folder without a `.gitignore` may suddenly have tens of thousands of new files, and rendering them all would block
// the window for many seconds. So a list renders only its first rows, and more whenever the user gets near the last of
// them.
import { useEffect, useRef, useState } from 'react';
import { useViewProximity } from './useViewProximity';

const STEP = 300;

/** Returns how many rows to render, and the element that follows them in the list. */
export function useGrowingList(length: number) {
  const [rendered, setRendered] = useState(STEP);
  return {
    rendered,
    /** Makes sure that the row with this index is rendered. */
    growTo: (index: number) => setRendered((last) => Math.max(last, index + STEP)),
    end: rendered < length && <ListEnd key={rendered} onNear={() => setRendered(rendered + STEP)} />,
  };
}

function ListEnd({ onNear }: { onNear: () => void }) {
  const end = useRef<HTMLLIElement>(null);
  const isNear = useViewProximity(end) === 'near';
  useEffect(() => {
    if (isNear) onNear();
  });
  return <li ref={end} />;
}
