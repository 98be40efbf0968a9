import { expect, it } from 'vitest';
import { csvToTable } from './csvToTable';

it.each([
  ['an empty file', '', '', ['']],
  ['quoted fields', 'a,b\r\n"1,5","say ""so""\nagain"\r\n', '', ['a | b', '1,5 | say "so"\nagain']],
  ['semicolons beside decimal commas', 'a;b\n1,5;2\n', '', ['a | b', '1,5 | 2']],
  ['semicolons beside commas in every line', 'Time, s;U, V\n0,001;1,2345\n', '', ['Time, s | U, V', '0,001 | 1,2345']],
  ['commas beside a semicolon in every line', '1,GET,text/css; q=1,200\n', '', ['1 | GET | text/css; q=1 | 200']],
  [
    'a line that names the delimiter',
    '\uFEFFsep=;\r\nto, from;in\r\na, b;1,5\r\n',
    '',
    ['to, from | in', 'a, b | 1,5'],
  ],
  ['a quoted line that names the delimiter', '"sep=;"\na;b,c\n1;2', '', ['a | b,c', '1 | 2']],
  ['a line that names a tab', 'sep=\t\na,b\tc\n1,2\t3', '', ['a,b | c', '1,2 | 3']],
  [
    'different line breaks',
    'a,b\r\n1,2\r\n3,4\n5,6\r\r\n"7",8\r9,0',
    '',
    ['a | b', '1 | 2', '3 | 4', '5 | 6', '7 | 8', '9 | 0'],
  ],
  ['a million line breaks', `a,b${'\r'.repeat(1_000_000)}1,2`, '', ['a | b', '1 | 2']],
  ['a quote that is never closed', 'a;b\n"1,5;2\n3;4\n', '', ['a | b', '"1,5 | 2', '3 | 4']],
  [
    'a title above the table',
    'Statement\n\nDate;Text;Amount;Balance\n1 March;Tram;-1,50;98,50;\n2 March;Shoes;-60,00;38,50;\n',
    '',
    [
      'Statement |  |  | ',
      'Date | Text | Amount | Balance',
      '1 March | Tram | -1,50 | 98,50 | ',
      '2 March | Shoes | -60,00 | 38,50 | ',
    ],
  ],
  [
    'amounts above the table',
    'Balance: 38,50\nCredit;100,00\nLimit;500,00\nDate;Text;Amount\n1 March;Tram;-1,50\n2 March;Shoes;-60,00\n',
    '',
    [
      'Balance: 38,50 |  | ',
      'Credit | 100,00',
      'Limit | 500,00',
      'Date | Text | Amount',
      '1 March | Tram | -1,50',
      '2 March | Shoes | -60,00',
    ],
  ],
  [
    'small numbers beside lists',
    'id,count,colours\n1,2,red|green|blue\n3,4,red|grey|pink\n',
    '',
    ['id | count | colours', '1 | 2 | red|green|blue', '3 | 4 | red|grey|pink'],
  ],
  [
    'semicolons beside quoted lines that contain commas',
    'Name;Address\nAnna;"Flat 2, Main St\nTown, Land"\nBob;"Flat 3, Main St\nTown, Land"\n',
    '',
    ['Name | Address', 'Anna | Flat 2, Main St\nTown, Land', 'Bob | Flat 3, Main St\nTown, Land'],
  ],
  [
    'inches between tabs',
    'size\tpart\n"5" in\ta,b\n7\tbolt\n"6" in\tnut',
    '\t',
    ['size | part', '"5" in | a,b', '7 | bolt', '"6" in | nut'],
  ],
])('parses %s', (_, text, delimiter, records) => {
  const { headers, rows } = csvToTable(text, { delimiter });
  expect([headers, ...rows].map((fields) => fields.join(' | '))).toEqual(records);
});
