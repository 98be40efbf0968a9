// On macOS, the system and not the browser converts keys into editing commands. So each key that is passed on to a view
// must include its command.

const COMMANDS: Record<string, string> = {
  'Meta+a': 'selectAll',
  'Meta+c': 'copy',
  'Meta+x': 'cut',
  'Meta+v': 'paste',
  'Meta+z': 'undo',
  'Shift+Meta+z': 'redo',
  'Meta+Backspace': 'deleteToBeginningOfLine',
  'Alt+Backspace': 'deleteWordBackward',
  'Alt+Delete': 'deleteWordForward',
  Backspace: 'deleteBackward',
  Delete: 'deleteForward',
};

const MOVES: Record<string, string> = {
  ArrowLeft: 'moveLeft',
  ArrowRight: 'moveRight',
  ArrowUp: 'moveUp',
  ArrowDown: 'moveDown',
  'Alt+ArrowLeft': 'moveWordLeft',
  'Alt+ArrowRight': 'moveWordRight',
  'Alt+ArrowUp': 'moveParagraphBackward',
  'Alt+ArrowDown': 'moveParagraphForward',
  'Meta+ArrowLeft': 'moveToLeftEndOfLine',
  'Meta+ArrowRight': 'moveToRightEndOfLine',
  'Meta+ArrowUp': 'moveToBeginningOfDocument',
  'Meta+ArrowDown': 'moveToEndOfDocument',
};

export function macCommands({ key, shiftKey, altKey, metaKey, ctrlKey }: KeyboardEvent): string[] {
  if (ctrlKey) return [];
  const pressed = `${altKey ? 'Alt+' : ''}${metaKey ? 'Meta+' : ''}${key.length === 1 ? key.toLowerCase() : key}`;
  const move = MOVES[pressed];
  const command = move ? move + (shiftKey ? 'AndModifySelection' : '') : COMMANDS[(shiftKey ? 'Shift+' : '') + pressed];
  return command ? [command] : [];
}
