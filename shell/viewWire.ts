// The messages about embedded views between the main process and the page, and the messages of the shell's script that
// runs inside a view's documents.
import type { ContextMenuRequest, Rectangle, Size } from './contract';

/** Where the window shows a view; without bounds, the view is hidden. */
export interface ViewPlace {
  id: number;
  /** In screen pixels. */
  bounds?: Rectangle;
  /** The number of screen pixels per CSS pixel of the window's page. */
  zoom: number;
  /** The path from which the next image can be fetched. */
  pictures: string;
}

/** Sent before an image of a view: the view's size at that time, in screen pixels, and a consecutive number. */
export interface PictureHead extends Size {
  number: number;
}

/** A point in a view, in screen pixels. */
export interface Point {
  x: number;
  y: number;
}

/** The channel on which the window reports the user's input in a view. */
export const viewChannel = (id: number): string => `view:${id}`;
/** The channels for a `PickerChoice` and a `DialogAnswer`. */
export const pickerChannel = (id: number): string => `view-picker:${id}`;
export const dialogChannel = (id: number): string => `view-dialog:${id}`;

/** The content of the clipboard by MIME type: `text/plain`, `text/html`. */
export type Clip = Record<string, string>;

export type ViewInput =
  /** Parameters of the browser's protocol: `Input.dispatchMouseEvent`, `Input.dispatchKeyEvent`. */
  | { type: 'mouse'; event: Record<string, unknown> & Point }
  | { type: 'key'; event: Record<string, unknown> }
  /** Includes the key event that requested the paste, if there was one. */
  | { type: 'paste'; clip: Clip; event?: Record<string, unknown> }
  /** Text that an input method is still composing, or text that is complete. */
  | { type: 'compose' | 'insert'; text: string }
  | { type: 'focus'; focused: boolean };

export interface PickerOption {
  label: string;
  isDisabled: boolean;
  isHidden: boolean;
  /** The label of the group that contains the option. */
  group?: string;
}

/** A field that opens a pop-up for an option, date, time or colour, and its appearance. */
export interface Picker extends Size {
  /** The top left corner. Unknown if the field is in a frame that can't determine its own position in the view. */
  at?: Point;
  /**
   * The type of the input field, or `select` for a list of options. For the latter, `value` is the index of the
   * selected one.
   */
  type: string;
  value: string;
  min: string;
  max: string;
  step: string;
  options: PickerOption[];
  style: Record<string, string>;
}

/** The user's choice, and the event that the field must send to its page. */
export interface PickerChoice {
  event: 'input' | 'change';
  value: string;
}

/** A question that blocks the page until it is answered. */
export interface ViewDialog {
  kind: 'alert' | 'confirm' | 'prompt';
  /** The page that asks, as shown to the user. */
  from: string;
  message: string;
  /** The initial text in the field of a prompt. */
  text: string;
  /** Whether the page has asked so often that the user can stop further questions. */
  canStop: boolean;
}

export interface DialogAnswer {
  accept: boolean;
  text?: string;
  /** Suppress all further questions of the page. */
  stop?: boolean;
}

/**
 * The isolated world in which the shell's script runs inside a view's documents, and the function with which the script
 * sends messages.
 */
export const INSIDE_WORLD = 'vexel.shell';
export const INSIDE_BINDING = 'vexelShellView';
/** The function that passes a `PickerChoice` to the field whose pop-up was opened last. */
export const INSIDE_CHOOSE = 'vexelShellChoose';

/** The messages of that script, by name. */
export interface InsideMessages {
  title: string;
  /** The shape of the mouse pointer, as a CSS keyword. */
  cursor: string;
  /** The page has copied something to the clipboard. */
  copied: null;
  /** An element of the document has received the focus for the first time. */
  focused: null;
  /** The Tab key has moved the focus past the last focusable element of the page, or back past the first one. */
  left: 'forward' | 'backward';
  /** The Tab key has moved the focus out of a frame, perhaps to another element of the page. */
  leftFrame: 'forward' | 'backward';
  /** The Escape key was pressed in a frame that isn't in full screen itself. */
  escaped: null;
  /**
   * The user has opened a context menu at a place where the page has none of its own. `at` may be missing, as in
   * `Picker`.
   */
  menu: ContextMenuRequest & { at?: Point };
  picker: Picker;
}
export type InsideMessage = {
  [Name in keyof InsideMessages]: { name: Name; value: InsideMessages[Name] };
}[keyof InsideMessages];
