// A folder without a `.gitignore` may bring ten thousands of new files at once, and to draw them all would hold up the
// window for many seconds. So a list draws its first rows, and more whenever the user gets near the last of them.
import { useEffect, useRef, useState } from 'react';
import { useSight } from './useSight';

const STEP = 300;

/** How many rows to draw, and what comes after them in the list. */
export function useGrowingList(length: number) {
  const [drawn, setDrawn] = useState(STEP);
  return {
    drawn,
    /** Has this row drawn too. */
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
