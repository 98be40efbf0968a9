// Marks in a terminal's stored output that say which size the terminal had when it printed the text after them. A
// program draws for the current size, so its output looks wrong if it is replayed in another one.
import type { Terminal } from '@xterm/xterm';

/** An operating system command (OSC) that has no other meaning. */
const COMMAND = 7319;

/** Programs must not know the secret. Otherwise, they could print marks too. */
export const sizeMark = (secret: string, cols: number, rows: number): string =>
  `\x1b]${COMMAND};${secret};${cols};${rows}\x07`;

/**
 * Gives the terminal the size in each mark that it reads, until the returned function is called. That function also
 * restores the terminal's own size. The first mark has to come from `sizeMark`, because it tells the secret.
 */
export function followSizeMarks(terminal: Pick<Terminal, 'cols' | 'rows' | 'parser' | 'resize'>): () => void {
  const { cols, rows } = terminal;
  let secret: string | undefined;
  const handler = terminal.parser.registerOscHandler(COMMAND, (data) => {
    const [sent, ...size] = data.split(';');
    secret ??= sent;
    if (sent === secret) terminal.resize(Number(size[0]), Number(size[1]));
    return true;
  });
  return () => {
    handler.dispose();
    terminal.resize(cols, rows);
  };
}
