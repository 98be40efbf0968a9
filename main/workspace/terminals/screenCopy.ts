// A terminal emulator without a window, from which a view can take over. It is large, so it may be loaded only when a
// terminal needs it.
import { SerializeAddon } from '@xterm/addon-serialize';
import { Terminal } from '@xterm/headless';
import { EMULATOR_OPTIONS, widenEmoji } from '@/shared/utils/terminalEmulator';

/** Writing down as many lines as a view keeps would block all other work for more than 100 ms. */
const SCROLLBACK = 1000;
/** The serializer leaves these out: a blinking cursor, a visible cursor, and two formats of mouse reports. */
const OTHER_MODES = [12, 25, 1006, 1016];
/** Set and reset the colours of the palette, the text, the background and the cursor. */
const COLOUR_COMMANDS = [4, 10, 11, 12, 104, 110, 111, 112];
/** Without this limit, a hostile file that is printed could fill the memory with colours that don't exist. */
const PALETTE_SIZE = 256;

export class ScreenCopy {
  private readonly terminal: Terminal;
  private readonly serializer = new SerializeAddon();
  /** The latest sequence for each setting that the serializer leaves out. */
  private readonly settings = new Map<string, string>();

  constructor(cols: number, rows: number) {
    this.terminal = new Terminal({ ...EMULATOR_OPTIONS, scrollback: SCROLLBACK, cols, rows });
    this.terminal.loadAddon(this.serializer);
    widenEmoji(this.terminal.unicode);
    this.followSettings();
  }

  /** Resolves as soon as the text has been interpreted, before any other event is handled. */
  write(text: string): Promise<void> {
    return new Promise((resolve) => this.terminal.write(text, resolve));
  }

  resize(cols: number, rows: number): void {
    this.terminal.resize(cols, rows);
  }

  /** Returns text that reproduces the terminal, if it is printed in this size. */
  read(): { text: string; cols: number; rows: number } {
    const { cols, rows } = this.terminal;
    // The serializer would draw the alternate screen in the colours of the cursor.
    const screen = this.serializer.serialize().replace('\x1b[?1049h', '\x1b[m$&');
    return { text: screen + [...this.settings.values()].join(''), cols, rows };
  }

  private followSettings(): void {
    const { settings } = this;
    const { parser, buffer } = this.terminal;
    // All handlers return false, so that the terminal interprets the sequence too.
    const set = (name: string, sequence: string) => {
      settings.delete(name);
      settings.set(name, sequence);
      return false;
    };
    for (const final of ['h', 'l']) {
      parser.registerCsiHandler({ prefix: '?', final }, (modes) => {
        for (const mode of modes.flat().filter((code) => OTHER_MODES.includes(code))) {
          set(`mode ${mode}`, `\x1b[?${mode}${final}`);
        }
        return false;
      });
    }
    parser.registerCsiHandler({ intermediates: ' ', final: 'q' }, ([style = 1]) => set('cursor', `\x1b[${style} q`));
    // Setting the region moves the cursor, so it has to be put back.
    parser.registerCsiHandler({ final: 'r' }, (lines) => set('region', `\x1b7\x1b[${lines.join(';')}r\x1b8`));
    parser.registerEscHandler({ final: '7' }, () => set('saved cursor', '\x1b7'));
    parser.registerCsiHandler({ final: 's' }, () => set('saved cursor', '\x1b7'));
    for (const final of ['0', 'B']) {
      parser.registerEscHandler({ intermediates: '(', final }, () => set('line drawing', `\x1b(${final}`));
    }
    for (const command of COLOUR_COMMANDS) {
      parser.registerOscHandler(command, (data) => {
        // A question mark asks for the colour.
        if (data.includes('?')) return false;
        const name = `colour ${command % 100} ${parseInt(data) % PALETTE_SIZE}`;
        return set(name, `\x1b]${command};${data}\x07`);
      });
    }
    parser.registerEscHandler({ final: 'c' }, () => {
      settings.clear();
      return false;
    });
    const forgetRegion = () => void settings.delete('region');
    buffer.onBufferChange(forgetRegion);
    this.terminal.onResize(forgetRegion);
  }
}
