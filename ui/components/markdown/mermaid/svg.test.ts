import { expect, it } from 'vitest';
import { scrubMermaidSvg, svgIntrinsicSize } from './svg';

const svg = (inside: string, attributes = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${inside}</svg>`;

it.each([
  ['valid', ''],
  ['malformed', '<text>a<tspan>b</text>'],
])('removes all references to other places from %s markup', (_kind, more) => {
  const scrubbed = scrubMermaidSvg(
    svg(
      `<a href="https://a.b"><text>one</text><text>two</text></a><use href=" JavaScript:x()"/><use href="#arrow"/>
       <image xlink:href="data:image/png,x"/><image href="https://a.b/secret"/>${more}`,
      'xmlns:xlink="http://www.w3.org/1999/xlink"',
    ),
  );
  expect(scrubbed.match(/<a\b|href="[^"]*"|xmlns=/g)).toEqual(['xmlns=', 'href="#arrow"']);
  expect(scrubbed).toContain('<text>one</text><text>two</text>');
});

it('keeps only the classes that the picture itself styles', () => {
  const scrubbed = scrubMermaidSvg(svg('<style>.dot{fill:red}</style><g class="node hidden"/><g class="dot fixed"/>'));
  expect(scrubbed.match(/class="[^"]*"/g)).toEqual(['class="dot"']);
});

it.each([
  ['width="20.5" height="10" viewBox="0 0 1 1"', { width: 20.5, height: 10 }],
  ['width="100%" height="10" viewBox=" -8,-8 300, 150 "', { width: 300, height: 150 }],
  ['width="0" height="10" viewBox="0 0 0 10"', undefined],
  ['viewBox="0 0 10"', undefined],
])('measures %s', (attributes, size) => expect(svgIntrinsicSize(svg('', attributes))).toEqual(size));
