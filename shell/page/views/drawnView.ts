// The elements that show an embedded view in the page.
import type { ViewPlace } from '../../viewWire';

export interface DrawnView {
  /** The target of the view's events, as seen by the page. */
  host: HTMLElement;
  /** Contains the area, and everything that the shell draws over it (the children of the host). */
  frame: HTMLElement;
  area: HTMLElement;
  canvas: HTMLCanvasElement;
  /** Has the focus while the view has it, because only a text field receives input methods and the clipboard. */
  field: HTMLTextAreaElement;
  place: ViewPlace;
}
