// The parts of the code viewers that don't need the editor: languages, selected lines, changed text, and when a diff is
// created and shown.
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { boundedLruInsert } from './boundedLru';
import { type FoldingDiffEditor, setupFoldSettle } from './foldSettle';
import { buildInTurn } from './frameQueue';
import { detectLanguage } from './languages';
import { withoutLastBreak } from './lastBreak';
import { lineRangeFromSelection } from './lineRange';
import { replaceText } from './replaceText';

it.each([
  ['docker/Dockerfile', 'dockerfile'],
  ['Makefile', 'makefile'],
  ['a/tsconfig.JSONC', 'json'],
  ['Cargo.toml', 'ini'],
  ['logo.svg', 'xml'],
  ['src/app.d.ts', 'typescript'],
  ['notes.txt', 'plaintext'],
  ['src.ts/README', 'plaintext'],
  ['constructor', 'plaintext'],
])('detects the language of %s: %s', (path, language) => expect(detectLanguage(path)).toBe(language));

it.each([
  ['whole lines, up to the start of the next', [3, 5, 6, 1], [3, 5]],
  ['one whole line', [4, 1, 5, 1], [4, 4]],
  ['a part of a line, from its end', [7, 9, 7, 2], [7, 7]],
  ['upwards', [6, 4, 3, 5], [3, 6]],
  ['a caret', [7, 3, 7, 3], null],
])('selected lines: %s', (_case, [startLine, startColumn, endLine, endColumn], lines) => {
  const selection = {
    selectionStartLineNumber: startLine!,
    selectionStartColumn: startColumn!,
    positionLineNumber: endLine!,
    positionColumn: endColumn!,
  };
  expect(lineRangeFromSelection(selection)).toEqual(lines && { startLine: lines[0], endLine: lines[1] });
});

/** A test double for the editor's document, which records the replaced lines. */
function fakeDocument(text: string) {
  let lines = text.split('\n');
  const edits: string[] = [];
  const model = {
    getLinesContent: () => lines,
    getLineMaxColumn: (line: number) => lines[line - 1]!.length + 1,
    applyEdits([edit]: Parameters<Parameters<typeof replaceText>[0]['applyEdits']>[0]) {
      const { startLineNumber, startColumn, endLineNumber, endColumn } = edit!.range;
      expect([startColumn, endColumn]).toEqual([1, lines[endLineNumber - 1]!.length + 1]);
      edits.push(`${startLineNumber}-${endLineNumber}`);
      lines = [...lines.slice(0, startLineNumber - 1), ...edit!.text!.split('\n'), ...lines.slice(endLineNumber)];
    },
  };
  return { model: model as unknown as Parameters<typeof replaceText>[0], edits, text: () => lines.join('\n') };
}

it.each([
  ['a changed line', 'a\nb\nc', 'a\nB\nc', ['2-2']],
  ['lines at the end', 'a\nb', 'a\nb\nc\nd', ['2-2']],
  ['lines at the start', 'a\nb', 'x\na\nb', ['1-1']],
  ['a line that repeats', 'a\na\nb', 'a\na\na\nb', ['2-2']],
  ['removed lines', 'a\nb\nc\nd', 'a\nd', ['1-3']],
  ['text in an empty file', '', 'a\nb', ['1-1']],
  ['removed text of a whole file', 'a\nb', '', ['1-2']],
  ['other line endings and a byte order mark', 'a\nb', '\uFEFFa\r\nb', []],
])('updates a changed file: %s', (_case, before, after, edits) => {
  const document = fakeDocument(before);
  replaceText(document.model, after);
  expect(document.text()).toBe(after.replace(/[\uFEFF\r]/g, ''));
  expect(document.edits).toEqual(edits);
});

it.each([
  ['in a new file', ['', 'a\nb\n'], ['', 'a\nb']],
  ['in a deleted file with Windows line endings', ['a\r\n', ''], ['a', '']],
  ['in both versions', ['a\n', 'a\n\n'], ['a', 'a\n']],
  ['in only one version', ['a\nb', 'a\n'], ['a\nb', 'a\n']],
  ['as the whole content of a new file', ['', '\n'], ['', '\n']],
] as const)('draws an empty last line only if it is a change: a line break %s', (_case, [original, modified], drawn) =>
  expect(withoutLastBreak(original, modified)).toEqual(drawn),
);

it('a bounded cache drops the entry that was written first, even if it was read recently', () => {
  const cache = new Map([
    ['a', 1],
    ['b', 2],
  ]);
  expect(boundedLruInsert(cache, 'a', 3, 2)).toBeUndefined();
  cache.get('b');
  expect(boundedLruInsert(cache, 'c', 4, 2)).toBe('b');
  expect([...cache]).toEqual([
    ['a', 3],
    ['c', 4],
  ]);
});

it('builds one editor per frame, visible ones first and from the top, and skips removed ones', () => {
  const frames: FrameRequestCallback[] = [];
  vi.spyOn(window, 'requestAnimationFrame').mockImplementation((callback) => frames.push(callback));
  const built: string[] = [];
  const wait = (name: string, top: number) => {
    const place = document.createElement('div');
    place.getBoundingClientRect = () => new DOMRect(0, top, 100, 50);
    return buildInTurn(place, () => built.push(name));
  };
  wait('below', innerHeight + 100);
  wait('above', -90);
  wait('second', 300);
  const leave = wait('gone', 200);
  wait('first', -20);
  leave();
  const perFrame = [];
  while (frames.length > 0) {
    frames.shift()!(0);
    perFrame.push(built.splice(0).join());
  }
  expect(perFrame).toEqual(['first', 'second', 'above', 'below']);
  wait('later', 0);
  expect(frames).toHaveLength(1);
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('a collapsed diff is shown only after its versions have been compared, and then reports its height', () => {
  const landed: (() => void)[] = [];
  const resized: (() => void)[] = [];
  let height = 0;
  const on = (listeners: (() => void)[]) => (listener: () => void) => {
    listeners.push(listener);
    return { dispose() {} };
  };
  const side = { getContentHeight: () => height, onDidContentSizeChange: on(resized) };
  const diffEditor = {
    getOriginalEditor: () => ({ ...side, getContentHeight: () => 10 }),
    getModifiedEditor: () => side,
    onDidUpdateDiff: on(landed),
  } as unknown as FoldingDiffEditor;
  const container = document.createElement('div');
  const heights: number[] = [];
  const state = () => [container.matches('[data-comparing]') ? 'hidden' : 'shown', heights];
  const resize = (to: number) => {
    height = to;
    resized.forEach((listener) => listener());
  };

  const settle = setupFoldSettle(diffEditor, container, (reported) => heights.push(reported));
  resize(900);
  vi.advanceTimersByTime(60_000);
  expect(state()).toEqual(['hidden', []]);
  landed[0]!();
  resize(180);
  vi.advanceTimersByTime(0);
  expect(state()).toEqual(['shown', [180]]);
  resize(300);
  vi.advanceTimersByTime(149);
  resize(360);
  vi.advanceTimersByTime(149);
  expect(heights).toEqual([180]);
  vi.advanceTimersByTime(1);
  expect(heights).toEqual([180, 360]);

  // Changed text keeps its old marks for a moment, but is hidden if the comparison is slow.
  settle.update();
  vi.advanceTimersByTime(1000);
  expect(state()).toEqual(['shown', [180, 360]]);
  vi.advanceTimersByTime(1000);
  expect(state()).toEqual(['hidden', [180, 360]]);
  landed[0]!();
  vi.advanceTimersByTime(0);
  expect(state()).toEqual(['shown', [180, 360, 360]]);

  settle.reset();
  settle.dispose();
  vi.advanceTimersByTime(5000);
  expect(state()[0]).toBe('hidden');
});
