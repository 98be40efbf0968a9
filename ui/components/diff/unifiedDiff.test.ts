import { createTwoFilesPatch } from 'diff';
import { expect, it } from 'vitest';
import { applyFileDiff } from './lineDiff';
import { parseUnifiedDiff } from './unifiedDiff';

const OUTPUT = String.raw`* Unmerged path both.txt
diff --git a/a/query.sql b/a/query.sql
index 1111111..2222222 100644
--- a/a/query.sql
+++ b/a/query.sql
@@ -1,2 +1,3 @@
--- old remark
+-- new remark
+-- and another
 select 1;
@@ -20,2 +21,2 @@ select 1;
 select 2;
-end
\ No newline at end of file
+end;
diff --git "a/B\303\274ro.txt" "b/B\303\274ro.txt"
new file mode 100644
index 0000000..3333333
--- /dev/null
+++ "b/B\303\274ro.txt"
@@ -0,0 +1 @@
+Hallo
* Unmerged path gone.txt
diff --git a/gone.txt b/gone.txt
deleted file mode 100644
index 4444444..0000000
--- a/gone.txt
+++ /dev/null
@@ -1 +0,0 @@
-Bye
diff --git a/old name.txt b/new name.txt
similarity index 100%
rename from old name.txt
rename to new name.txt
diff --git a/logo.png b/logo.png
index 5555555..6666666 100644
Binary files a/logo.png and b/logo.png differ
`;

it('parses the files of a diff with their names, counts and numbered rows', () => {
  const files = parseUnifiedDiff(OUTPUT);
  expect(files.map(({ lines: _lines, ...file }) => file)).toStrictEqual([
    { path: 'a/query.sql', additions: 3, deletions: 2 },
    { path: 'Büro.txt', additions: 1, deletions: 0 },
    { path: 'gone.txt', additions: 0, deletions: 1 },
    {
      ...{ path: 'new name.txt', oldPath: 'old name.txt', additions: 0, deletions: 0 },
      notes: ['Renamed from old name.txt'],
    },
    { path: 'logo.png', additions: 0, deletions: 0, isIncomplete: true },
  ]);
  expect(files[0]!.lines.map(({ type, ln, code }) => `${type} ${ln} ${code}`)).toEqual([
    'del 1 -- old remark',
    'add 1 -- new remark',
    'add 2 -- and another',
    'ctx 3 select 1;',
    'ctx 21 select 2;',
    'del 21 end',
    'add 22 end;',
  ]);
});

it('returns one entry for a file that was replaced by a link, and keeps spaces at the end of a name', () => {
  const output = [
    ...['diff --git a/a.txt b/a.txt', 'deleted file mode 100644', 'index 1111111..0000000'],
    ...['--- a/a.txt', '+++ /dev/null', '@@ -1,2 +0,0 @@', '-one', '-two'],
    ...['diff --git a/a.txt b/a.txt', 'new file mode 120000', 'index 0000000..2222222'],
    ...['--- /dev/null', '+++ b/a.txt', '@@ -0,0 +1 @@', '+b.txt', '\\ No newline at end of file'],
    ...['diff --git a/my file  b/my file ', 'index 3333333..4444444 100644'],
    ...['--- a/my file \t', '+++ b/my file \t', '@@ -1 +1 @@', '-- a \t', '+b', ''],
  ].join('\n');
  const files = parseUnifiedDiff(output);
  expect(files.map(({ path, additions, deletions }) => [path, additions, deletions])).toEqual([
    ['a.txt', 1, 2],
    ['my file ', 1, 1],
  ]);
  expect(files[0]!.lines.map(({ code }) => code)).toEqual(['one', 'two', 'b.txt']);
});

it.each<[header: string, lines: string[], notes: string[] | undefined]>([
  ['old mode 100644\nnew mode 100755\n', [], ['File mode changed from 100644 to 100755']],
  ['deleted file mode 100644\nBinary files a/a.txt and /dev/null differ\n', [], ['Deleted']],
  ['deleted file mode 100644\n', ['-a'], undefined],
  ['', ['-a', '-b', '+a\r', '+c\r'], ['Line endings changed from LF to CRLF']],
  ['', ['-a\r', '+a'], ['Line endings changed from CRLF to LF']],
  ['', ['-a', '+\uFEFFa'], ['Byte order mark added']],
  ['', ['-\uFEFFa', '+a'], ['Byte order mark removed']],
  ['', ['-\uFEFFa\r', '+\uFEFFb\r'], undefined],
  // This is how git shows a file in Latin-1.
  ['', ['-Gr\uFFFD\uFFFDe', '+Größe'], ['Encoding changed to UTF-8']],
  ['', ['-Größe', '+Gr\uFFFD\uFFFDe'], ['Encoding changed from UTF-8']],
  ['', ['-Gr\uFFFD\uFFFDe', '+Gr\uFFFD\uFFFDen'], undefined],
])('describes changes that the lines do not show: %j %j', (header, lines, notes) => {
  const count = (sign: string) => lines.filter((line) => line.startsWith(sign)).length;
  const hunk = ['--- a/a.txt', '+++ b/a.txt', `@@ -1,${count('-')} +1,${count('+')} @@`, ...lines, ''].join('\n');
  const [file] = parseUnifiedDiff(`diff --git a/a.txt b/a.txt\n${header}${lines.length > 0 ? hunk : ''}`);
  expect(file!.notes).toEqual(notes);
});

it.each([undefined, ' \n', '* Unmerged path both.txt\n'])('finds no file in %j', (raw) => {
  expect(parseUnifiedDiff(raw)).toEqual([]);
});

it('applies the changes of a file to its old text, but not to any other', () => {
  const lines = Array.from({ length: 40 }, (_, index) => `${index}\n`);
  const changed = lines.toSpliced(1, 1).toSpliced(20, 3, 'new\n', '\n').toSpliced(30, 0, 'more\r\n');
  const texts = ['', 'a', 'a\n', '\na\r\n\n', lines.join(''), changed.join(''), `${changed.join('')}end`];
  for (const old of texts) {
    for (const text of texts) {
      const files = parseUnifiedDiff(createTwoFilesPatch('a', 'a', old, text));
      expect(applyFileDiff(old, files[0]!.lines)).toBe(text);
      if (old && text !== old) expect(applyFileDiff(old.replace(/\d|a/g, 'x'), files[0]!.lines)).toBe(null);
    }
  }
  expect(applyFileDiff('', [{ type: 'add', ln: 1, code: 'Gr\uFFFD\uFFFDe' }])).toBe(null);
});

it('returns only correct names and rows, wherever the output was truncated', () => {
  const whole = parseUnifiedDiff(OUTPUT);
  for (let length = 0; length < OUTPUT.length; length++) {
    const files = parseUnifiedDiff(`${OUTPUT.slice(0, length)}\n[truncated]\n`);
    const begun = OUTPUT.slice(0, length).match(/^diff --git .*\n/gm)?.length ?? 0;
    expect(files.length).toBeGreaterThanOrEqual(begun - 1);
    files.forEach(({ path, lines }, index) => {
      expect(path).toBe(whole[index]!.path);
      expect(lines).toEqual(whole[index]!.lines.slice(0, lines.length));
    });
  }
});

it('leaves out an incomplete last hunk, and throws on an invalid one before it', () => {
  expect(parseUnifiedDiff(OUTPUT.slice(0, OUTPUT.indexOf('-end')))).toMatchObject([{ additions: 2, deletions: 1 }]);
  expect(() => parseUnifiedDiff(OUTPUT.replace(' select 1;\n', ''))).toThrow();
});
