import { readFileSync } from 'node:fs';
import { strToU8, zipSync } from 'fflate';
import { expect, it } from 'vitest';
import { loadWorkbook } from './workbook';

const sales = readFileSync('test/fixtures/samples/sales.xlsx');

it('reads every worksheet, each as wide as its longest row', async () => {
  const { sheetNames, sheets } = await loadWorkbook(sales.toString('base64'));
  expect(sheetNames).toEqual(['Sales', 'Ragged', 'Empty']);
  expect(sheets[0]!.headers).toEqual(['Region', 'Amount', 'Date', 'Paid', 'Twice', 'Share']);
  expect(sheets[0]!.rows[0]).toEqual(['North', '1200.5', '2024-03-01', 'true', '2401', '0.25']);
  expect(sheets[0]!.rows.at(-1)).toEqual(['  padded  ', '#DIV/0!', '14:30:00', '007', 'North!', '']);
  expect(new Set(sheets[1]!.rows.map(({ length }) => length))).toEqual(new Set([sheets[1]!.headers.length]));
  expect(sheets[2]).toEqual({ headers: [], rows: [] });
});

it('rejects an incomplete workbook', async () => {
  await expect(loadWorkbook(sales.subarray(0, 3000).toString('base64'))).rejects.toThrow();
});

const TYPES = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006/relationships';
const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const EXTENSION = 'http://schemas.microsoft.com/office/spreadsheetml/2009/9/main';

const relationships = (...targets: [type: string, target: string][]) =>
  `<Relationships xmlns="${PACKAGE}">${targets
    .map(([type, target], index) => `<Relationship Id="r${index}" Type="${TYPES}/${type}" Target="${target}"/>`)
    .join('')}</Relationships>`;

/**
 * Creates a workbook with a chart sheet before its worksheet, and with an extension whose elements have the same names
 * as others. The styles of its cells are the given formats, in their order.
 */
function makeWorkbook(rows: string, formats: string[], properties = ''): string {
  const parts = {
    '_rels/.rels': relationships(['officeDocument', 'xl/workbook.xml']),
    'xl/_rels/workbook.xml.rels': relationships(
      ['chartsheet', 'chartsheets/sheet1.xml'],
      ['worksheet', '/xl/worksheets/sheet1.xml'],
      ['styles', 'styles.xml'],
    ),
    'xl/workbook.xml': `<m:workbook xmlns:m="${MAIN}" xmlns:rel="${TYPES}">
      <m:workbookPr ${properties}/>
      <m:sheets><m:sheet name="Chart" rel:id="r0"/><m:sheet name="Hours &amp; days" rel:id="r1"/></m:sheets>
      <m:extLst><m:ext xmlns:x="${EXTENSION}"><x:workbookPr defaultImageDpi="32767"/></m:ext></m:extLst>
    </m:workbook>`,
    'xl/chartsheets/sheet1.xml': '<chartsheet/>',
    'xl/worksheets/sheet1.xml': `<worksheet xmlns="${MAIN}"><sheetData>${rows}</sheetData></worksheet>`,
    // Some programs leave out the namespace.
    'xl/styles.xml': `<styleSheet>
      <numFmts>${formats.map((code, id) => `<numFmt numFmtId="${id + 200}" formatCode="${code}"/>`).join('')}</numFmts>
      <cellStyleXfs><xf numFmtId="14"/></cellStyleXfs>
      <cellXfs>${formats.map((_, id) => `<xf numFmtId="${id + 200}"/>`).join('')}</cellXfs></styleSheet>`,
  };
  const archive = zipSync(Object.fromEntries(Object.entries(parts).map(([path, xml]) => [path, strToU8(xml)])));
  return Buffer.from(archive).toString('base64');
}

it('leaves out a chart sheet, and places cells without an address after the previous one', async () => {
  const rows = '<row><c><v>1</v></c><c/><c><v>2</v></c></row><row r="3"><c r="B3"><v>3</v></c><c><v>4</v></c></row>';
  expect(await loadWorkbook(makeWorkbook(rows, ['General']))).toEqual({
    sheetNames: ['Hours & days'],
    sheets: [
      {
        headers: ['1', '', '2'],
        rows: [
          ['', '', ''],
          ['', '3', '4'],
        ],
      },
    ],
  });
});

it('leaves out the table of a worksheet that would need too much memory', async () => {
  const table = '<row><c><v>1</v></c></row>'.repeat(30_000);
  const sheetWith = async (cell: string) => {
    const { sheets } = await loadWorkbook(makeWorkbook(`${table}<row><c r="${cell}"><v>2</v></c></row>`, ['General']));
    return sheets[0];
  };
  expect((await sheetWith('Z1048576'))?.headers).toHaveLength(26);
  expect([await sheetWith('XFD30001'), await sheetWith('GAA30001')]).toEqual([undefined, undefined]);
});

it('rejects an archive that would unpack to gigabytes', async () => {
  const archive = Buffer.from(zipSync({ 'large.xml': strToU8('<a/>') }, { level: 0 }));
  const listedSize = archive.indexOf('PK\x01\x02') + 24;
  archive.writeUInt32LE(2 ** 31, listedSize);
  await expect(loadWorkbook(archive.toString('base64'))).rejects.toThrow('too large');
});

it.each([
  // format, number in the cell, text, text in a workbook that counts its days from 1904
  ['[h]:mm', 26.5 / 24, '26:30:00', '26:30:00'],
  ['h:mm;@', 0.6041666666666, '14:30:00', '14:30:00'],
  ['[$-409]h:mm AM/PM', 1.25, '06:00:00', '06:00:00'],
  ['d/m/yyyy h:mm', 45_352.999, '2024-03-01', '2028-03-02'],
  ['mmm', 1, '1900-01-01', '1904-01-02'],
  ['d/m/yyyy', 0, '00:00:00', '1904-01-01'],
  ['yyyy', 99_999_999_999, '99999999999', '99999999999'],
  ['0.00 &quot;days&quot;', 1.5, '1.5', '1.5'],
  ['[Red]0.0E+00\\h', 1.5, '1.5', '1.5'],
  ['0.00', 0.1 + 0.2, '0.3', '0.3'],
  ['00000', 1067, '01067', '01067'],
  ['0', 1_234_567_890_123_456, '1234567890123456', '1234567890123456'],
])('shows what a number with the format %s means', async (format, number, text, textFrom1904) => {
  const rows = `<row><c><v>${number}</v></c></row>`;
  const plain = await loadWorkbook(makeWorkbook(rows, [format]));
  const from1904 = await loadWorkbook(makeWorkbook(rows, [format], 'date1904="1"'));
  expect([plain, from1904].map(({ sheets }) => sheets[0]!.headers[0])).toEqual([text, textFrom1904]);
});
