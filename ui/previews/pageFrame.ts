// What the previews of pages and slides share in look.
/** Holds what scrolls the pages of a preview. The ring is drawn over them, since they would hide that of the scroller. */
export const PAGE_FRAME =
  'relative min-h-0 flex-1 after:pointer-events-none after:absolute after:inset-0 after:-outline-offset-2 ' +
  'has-focus-visible:after:outline-2 has-focus-visible:after:outline-accent';
