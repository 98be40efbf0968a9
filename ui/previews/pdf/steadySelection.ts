// Keeps the selected text of a PDF page from jumping while the pointer is between two lines or beside them.

/**
 * The lines of a page are positioned freely, so the browser can assign an empty spot to any of them. During a
 * selection, the empty space is therefore covered by an element that is directly after the selected text in the
 * document, or before it if the user selects upwards.
 */
export function steadySelection(pages: HTMLElement): () => void {
  const cover = document.createElement('div');
  cover.className = 'absolute inset-0';

  const follow = () => {
    const { focusNode, direction } = document.getSelection()!;
    const line = focusNode?.parentElement?.closest('.textLayer > span');
    if (line) line[direction === 'backward' ? 'before' : 'after'](cover);
  };
  const begin = () => document.addEventListener('selectionchange', follow);
  const end = () => {
    document.removeEventListener('selectionchange', follow);
    cover.remove();
  };
  const endings = ['pointerup', 'pointercancel', 'blur'];

  pages.addEventListener('pointerdown', begin);
  for (const name of endings) window.addEventListener(name, end);
  return () => {
    end();
    pages.removeEventListener('pointerdown', begin);
    for (const name of endings) window.removeEventListener(name, end);
  };
}
