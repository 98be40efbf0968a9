import { expect, it } from 'vitest';
import { storedDisplays } from './display';

const area = { x: 0, y: 0, width: 1600, height: 1000 };
const display = { bounds: area, workArea: area, scaleFactor: 2 };

it.each<[form: string, stored: unknown, used: unknown]>([
  ['complete', [display], [display]],
  ['missing', undefined, []],
  ['not an array', 'x', []],
  ['damaged', [display, { ...display, bounds: { ...area, x: '0' } }], []],
])('the stored displays are used only if all are valid: %s', (_form, stored, used) => {
  expect(storedDisplays(stored)).toEqual(used);
});
