import { fireEvent } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { handleCopying } from './copiedText';

it.each([
  [
    'a line wrapped at a space',
    [['So heavy'], ['that it waits']],
    '- So heavy that it waits',
    'So heavy that it waits',
  ],
  ['a line wrapped between characters', [['貨物を持ち上'], ['げる']], '貨物を持ち上げる', '貨物を持ち上げる'],
  [
    'a line wrapped before a link',
    [['The crane on '], ['our pages']],
    'The crane on [our pages](https://example.com)',
    'The crane on our pages',
  ],
  ['a superscript that also occurs on a line of its own', [['1', 'st prize']], '1st prize\n\n1\nst prize', '1st prize'],
  ['paragraphs that also occur as one word', [['1'], ['2']], '1. 1\n1. 2\n\n12', '1\n2'],
  [
    'a tab, and marked text',
    [
      ['5 * ', '2'],
      ['Sum', '10'],
    ],
    '5 \\* **2**\nSum\t10',
    '5 * 2\nSum\t10',
  ],
  ['a right-to-left line', [['הנמל', ' ', 'שלום'], ['וגם']], 'שלום **הנמל** וגם', 'שלום הנמל וגם'],
  ["text that isn't in the deck's Markdown", [['a ', 'b'], ['c']], '', 'a b\nc'],
])('copies %s', async (_, lines, markdown, expected) => {
  const stage = document.body.appendChild(document.createElement('div'));
  for (const [top, pieces] of lines.entries()) {
    for (const text of pieces) {
      const piece = stage.appendChild(document.createElement('span'));
      piece.dataset.ooxmlSelectionRun = 'pptx';
      piece.style.top = `${top}%`;
      piece.textContent = text;
    }
  }
  handleCopying(stage, async () => markdown, new AbortController().signal);
  fireEvent.pointerDown(stage);
  getSelection()!.selectAllChildren(stage);
  const copied = () => {
    const setData = vi.fn();
    fireEvent.copy(stage, { clipboardData: { setData } });
    return setData.mock.calls;
  };
  await expect.poll(copied).toEqual([['text/plain', expected]]);
});
