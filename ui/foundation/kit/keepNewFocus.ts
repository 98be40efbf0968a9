// Where the focus goes when a menu or a popover has faded out.

/** As `onCloseAutoFocus`: the trigger gets the focus back, unless the user has moved on meanwhile. */
export function keepNewFocus(event: Event): void {
  if (document.activeElement !== document.body) event.preventDefault();
}
