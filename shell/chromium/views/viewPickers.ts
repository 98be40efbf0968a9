// Opens the pop-ups of a view's fields in the window, because those in the view's own browser are invisible.
import { INSIDE_CHOOSE, pickerChannel, type Picker, type PickerChoice } from '../../viewWire';
import type { Session } from '../connection';
import type { ChromiumPage } from '../page';
import type { InsidePort } from './insidePort';
import type { ViewInput } from './viewInput';

const ESCAPE = { type: 'rawKeyDown', key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 };

export class ViewPickers {
  private choose?: (choice: PickerChoice) => void;

  constructor(
    private readonly id: number,
    private readonly page: ChromiumPage,
    private readonly input: ViewInput,
  ) {
    page.own.set(pickerChannel(id), (choice: PickerChoice) => this.choose?.(choice));
  }

  connect(session: Session, inside: InsidePort): void {
    inside.on('picker', (picker, run) => {
      // The user has moved on, which has closed the page's pop-up.
      if (!this.input.hasFocus) return;
      // Close the invisible pop-up. The page doesn't receive this key, because the pop-up handles it first.
      session.tell('Input.dispatchKeyEvent', ESCAPE);
      this.choose = (choice) => run(`${INSIDE_CHOOSE}(${JSON.stringify(choice)})`);
      this.show({ ...picker, at: picker.at ?? this.input.pointer });
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if ((frame as { parentId?: string }).parentId === undefined) this.show(undefined);
    });
  }

  private show(picker: Picker | undefined): void {
    this.page.sendOwn('view-picker', { id: this.id, picker });
  }

  end(): void {
    this.page.own.delete(pickerChannel(this.id));
  }
}
