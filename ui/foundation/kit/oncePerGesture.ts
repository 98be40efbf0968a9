// For a button that takes its own row out of a list: the next row slides into its place, under the pointer or the
// focus, and the rest of a double click or of a held key must not act on that one.
import type { KeyboardEvent, MouseEvent } from 'react';

/** The button's handlers. Its click is not for the row around it. */
export const oncePerGesture = (act: () => void) => ({
  onClick(event: MouseEvent): void {
    event.preventDefault();
    event.stopPropagation();
    if (event.detail <= 1) act();
  },
  onKeyDown(event: KeyboardEvent): void {
    if (event.repeat && event.key === 'Enter') event.preventDefault();
  },
});
