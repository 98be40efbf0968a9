import { expect, it } from 'vitest';
import { RowMap } from './rowMap';

const entries = (rows: RowMap<number>) => Object.fromEntries(rows.entries());

it('never changes an existing version, even if two others are derived from it', () => {
  const first = RowMap.of(Array.from({ length: 200 }, (_, n): [string, number] => [`id${n}`, n]));
  const changed = first.with('id70', -70);
  const [left, right] = [first.with('new', 1), first.with('other', 2)];
  expect([first.get('id70'), changed.get('id70'), changed.get('id71')]).toEqual([70, -70, 71]);
  expect([left.has('new'), left.has('other'), right.has('new'), right.has('other')]).toEqual([
    true,
    false,
    false,
    true,
  ]);
  expect([first.size, changed.size, left.size, left.without(['id0', 'none']).size]).toEqual([200, 200, 201, 200]);
  expect(changed.with('id70', -70)).toBe(changed);
});

it('lists what changed between two versions, related or not', () => {
  const before = RowMap.of([
    ['a', 1],
    ['b', 2],
  ]);
  expect(before.with('b', 3).with('c', 4).changedIds(before)).toEqual(['b', 'c']);
  expect(before.changedIds(before.with('c', 4))).toEqual(['c']);
  expect(
    RowMap.of([
      ['b', 2],
      ['c', 4],
    ]).changedIds(before),
  ).toEqual(['a', 'c']);
  expect(before.without(['a']).changedIds(before)).toEqual(['a']);
  expect(entries(RowMap.of<number>().with('a', 1))).toEqual({ a: 1 });
});
