// A folder without a `.gitignore` may suddenly have tens of thousands of new files, and drawing them all would block
// the window for many seconds. So a list draws only its first rows, and more whenever the user gets near the last of
// them.
import { useEffect, useRef, useState } from 'react';
import { useSight } from './useSight';

const STEP = 300;

/** Returns how many rows to draw, and the element that follows them in the list. */
export function useGrowingList(length: number) {
  const [drawn, setDrawn] = useState(STEP);
  return {
    drawn,
    /** Makes sure that the row with this index is drawn. */
    growTo: (index: number) => setDrawn((last) => Math.max(last, index + STEP)),
    end: drawn < length && <ListEnd key={drawn} onNear={() => setDrawn(drawn + STEP)} />,
  };
}

function ListEnd({ onNear }: { onNear: () => void }) {
  const end = useRef<HTMLLIElement>(null);
  const isNear = useSight(end) === 'near';
  useEffect(() => {
    if (isNear) onNear();
  });
  return <li ref={end} />;
}
