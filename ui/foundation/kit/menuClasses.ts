// Styles for every surface that a control opens, and for the entries in it. The surface closes without an animation:
// while fading out, it would keep the focus and receive the next keystrokes.
export const MENU_SURFACE =
  'app-no-drag z-60 min-w-32 overflow-x-hidden overflow-y-auto rounded-lg border bg-raised p-1 text-sm text-foreground ' +
  'shadow-lg outline-none data-[state=open]:animate-pop-in';

export const MENU_ITEM =
  'relative flex min-h-7 items-center gap-2 rounded-md px-2 py-1 outline-none select-none data-[highlighted]:bg-selected ' +
  'data-[disabled]:pointer-events-none data-[disabled]:opacity-50 [&>.lucide]:text-muted-foreground';

/** A field that opens a list below it. */
export const FIELD =
  'flex h-8 w-full items-center gap-2 rounded-md border border-border-emphasis bg-surface px-2.5 text-left text-sm ' +
  'text-foreground -outline-offset-1 transition-colors hover:border-faint disabled:pointer-events-none disabled:opacity-50';

/** For a dialog after which the user continues to type. */
export const CLOSES_IMMEDIATELY = 'data-[state=closed]:animate-none!';

/** The minimum distance of a wide menu from the window's edges, in pixels. */
export const WINDOW_MARGIN = 16;
