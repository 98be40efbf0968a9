// The elements that show an embedded view in the page.
import type { ViewPlace } from '../../viewWire';

export interface DrawnView {
  /**
   * The target of the view's events, as seen by the page. It has the attribute `data-is-writing` while the user is in the
   * middle of a text, because the page doesn't receive the keys.
   */
  host: HTMLElement;
  /** Contains the area, and over it the children of the host: everything that the shell draws above the view. */
  frame: HTMLElement;
  area: HTMLElement;
  canvas: HTMLCanvasElement;
  /**
   * An invisible text field that has the focus while the user works in the view. Only a text field receives text from
   * input methods and the clipboard.
   */
  field: HTMLTextAreaElement;
  place: ViewPlace;
}
