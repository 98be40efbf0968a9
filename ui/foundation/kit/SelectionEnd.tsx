// An invisible element between text and the buttons below it. Three clicks select a paragraph and everything up to the
// next place where text can be selected. On Linux, the browser makes that available to a middle click immediately,
// including the names of the buttons, although they can't be selected.

/** Must be placed in a positioned element. */
export const SelectionEnd = () => <div className="pointer-events-none absolute size-px" />;
