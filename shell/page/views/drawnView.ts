// What the page holds of an embedded view.
import type { ViewPlace } from '../../viewWire';

export interface DrawnView {
  /** Stands for the view in the page's events. */
  host: HTMLElement;
  /** Holds the area, and what the shell draws over it: children of the host. */
  frame: HTMLElement;
  area: HTMLElement;
  canvas: HTMLCanvasElement;
  /** Has the focus while the view has it, since only a field hears input methods and the clipboard. */
  field: HTMLTextAreaElement;
  place: ViewPlace;
}
