// What the shell's halves tell each other of embedded views, and what its script within a view's documents tells.
import type { ContextMenuRequest, Rectangle, Size } from './contract';

/** Where the window draws a view; without bounds it is hidden. */
export interface ViewPlace {
  id: number;
  /** In pixels of the desktop. */
  bounds?: Rectangle;
  /** How many of these one of the page's own is wide. */
  zoom: number;
  /** The path under which the next picture can be fetched. */
  pictures: string;
}

/** Stands before a picture of a view: the size that the view had, in pixels of the desktop, and a count. */
export interface PictureHead extends Size {
  number: number;
}

/** A point of a view, in pixels of the desktop. */
export interface Point {
  x: number;
  y: number;
}

/** On this channel the window tells what the user does to a view. */
export const viewChannel = (id: number): string => `view:${id}`;
/** And on these a `PickerChoice` and a `BoxAnswer`. */
export const pickerChannel = (id: number): string => `view-picker:${id}`;
export const boxChannel = (id: number): string => `view-box:${id}`;

/** What the clipboard holds, by type: `text/plain`, `text/html`. */
export type Clip = Record<string, string>;

export type ViewInput =
  /** As the browser's protocol takes them: `Input.dispatchMouseEvent`, `Input.dispatchKeyEvent`. */
  | { type: 'mouse'; event: Record<string, unknown> & Point }
  | { type: 'key'; event: Record<string, unknown> }
  /** With the key that asked for it, if one did. */
  | { type: 'paste'; clip: Clip; event?: Record<string, unknown> }
  /** Text that an input method is still working on, and text that is complete. */
  | { type: 'compose' | 'insert'; text: string }
  | { type: 'focus'; focused: boolean };

export interface PickerOption {
  label: string;
  isDisabled: boolean;
  isHidden: boolean;
  /** Of the group that it is in. */
  group?: string;
}

/** A field that offers a choice, a date, a time or a colour in a pop-up, and how it looks. */
export interface Picker extends Size {
  /** Its top left; a frame may not know where it lies in the view. */
  at?: Point;
  /** As of an input field; `select` for a list of options, and the number of the chosen one is then the value. */
  type: string;
  value: string;
  min: string;
  max: string;
  step: string;
  options: PickerOption[];
  style: Record<string, string>;
}

/** What the user chose, and the event by which the field tells its page. */
export interface PickerChoice {
  event: 'input' | 'change';
  value: string;
}

/** A question by which a page holds everything until it is answered. */
export interface ViewBox {
  kind: 'alert' | 'confirm' | 'prompt';
  /** Who asks. */
  from: string;
  message: string;
  /** What stands in the field of a prompt at first. */
  text: string;
  /** The page has asked so often that the user may want to hear no more of it. */
  canStop: boolean;
}

export interface BoxAnswer {
  accept: boolean;
  text?: string;
  /** Let the page ask nothing more. */
  stop?: boolean;
}

/** The world of the shell's script within a view's documents, and its way out. */
export const INSIDE_WORLD = 'vexel.shell';
export const INSIDE_BINDING = 'vexelShellView';
/** By this function there the field whose pop-up was asked for last takes a `PickerChoice`. */
export const INSIDE_CHOOSE = 'vexelShellChoose';

/** What that script tells, by name. */
export interface InsideMessages {
  title: string;
  /** The pointer's look, a keyword. */
  cursor: string;
  /** The page has put something on the clipboard. */
  copied: null;
  /** The Tab key has gone beyond the last thing in the page that takes the focus, or back beyond the first. */
  left: 'forward' | 'backward';
  /** The user asked for a context menu, and the page has none of its own there. `at` is missing as in `Picker`. */
  menu: ContextMenuRequest & { at?: Point };
  picker: Picker;
}
export type InsideMessage = {
  [Name in keyof InsideMessages]: { name: Name; value: InsideMessages[Name] };
}[keyof InsideMessages];
