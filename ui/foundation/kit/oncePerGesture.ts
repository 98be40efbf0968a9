// For a button that removes its own row from a list. The next row moves into the same place, under the pointer or the
// focus, and must not receive the rest of a double click or of a held key.
import type { KeyboardEvent, MouseEvent } from 'react';

/** The button's event handlers. They also prevent the click from reaching the row around the button. */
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
