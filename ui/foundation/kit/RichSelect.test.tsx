import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { RichSelect, type RichSelectOption } from './RichSelect';
import { toOsPlatform } from './shellActions';
import { elapsedSecondsFrom, formatDuration, fullTimestamp, relativeLabel } from './time';

afterEach(cleanup);

const OPTIONS: RichSelectOption[] = [
  { id: 'a', label: 'Alpha', desc: 'First' },
  { id: 'b', label: 'Beta' },
  { id: 'off', label: 'Off', disabled: true },
  { id: 'old', label: 'Old', unavailable: true },
];

const field = () => screen.getByRole('button', { name: 'Pick' });

it.each([
  ['a', 'Alpha', false],
  ['gone', 'gone', true],
  ['', 'None', true],
])('shows the single value %j as %j', (value, text, muted) => {
  render(
    <RichSelect
      mode="single"
      value={value}
      onValueChange={() => {}}
      options={OPTIONS}
      placeholder="None"
      ariaLabel="Pick"
    />,
  );
  expect(field().textContent).toBe(text);
  expect(field().firstElementChild!.classList.contains('text-muted-foreground')).toBe(muted);
});

it('reports the current single value again and closes', async () => {
  const onValueChange = vi.fn();
  render(<RichSelect mode="single" value="a" onValueChange={onValueChange} options={OPTIONS} ariaLabel="Pick" />);
  fireEvent.click(field());
  fireEvent.click(await screen.findByRole('option', { name: /Off/ }));
  expect(onValueChange).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole('option', { name: /Alpha/ }));
  expect(onValueChange).toHaveBeenCalledExactlyOnceWith('a');
  expect(screen.queryByRole('listbox')).toBeNull();
});

it('adds at the end and takes away; an unavailable choice can only go', async () => {
  const onValueChange = vi.fn();
  const picker = (value: string[]) => (
    <RichSelect mode="multi" value={value} onValueChange={onValueChange} options={OPTIONS} ariaLabel="Pick" />
  );
  const { rerender } = render(picker(['old', 'b']));
  expect(field().textContent).toBe('Old, Beta');
  fireEvent.click(field());
  for (const name of [/Alpha/, /Beta/, /Old/, /Off/]) fireEvent.click(await screen.findByRole('option', { name }));
  rerender(picker([]));
  fireEvent.click(screen.getByRole('option', { name: /Old/ }));
  expect(onValueChange.mock.calls).toEqual([[['old', 'b', 'a']], [['old']], [['b']]]);
});

it.each([
  [0, '0s'],
  [59, '59s'],
  [60, '1m 0s'],
  [3600, '1h 0m 0s'],
  [3725, '1h 2m 5s'],
  [86_400, '24h 0m 0s'],
])('writes %i seconds as %s', (seconds, text) => expect(formatDuration(seconds)).toBe(text));

const NOW = new Date(2025, 5, 15, 12).getTime();
it.each([
  [-60_000, 'just now'],
  [59_999, 'just now'],
  [60_000, '1m ago'],
  [3_599_999, '59m ago'],
  [3_600_000, '1h ago'],
  [86_399_999, '23h ago'],
  [86_400_000, 'yesterday'],
  [172_799_999, 'yesterday'],
  [172_800_000, '2d ago'],
  [604_799_999, '6d ago'],
  [604_800_000, 'Jun 8'],
  [365 * 86_400_000, 'Jun 15, 2024'],
])('calls an age of %i ms %s', (age, label) => expect(relativeLabel(NOW - age, NOW, 'en-US')).toBe(label));

it('counts whole seconds, and none for a start to come', () => {
  expect([
    elapsedSecondsFrom(undefined),
    elapsedSecondsFrom(NOW + 1, NOW),
    elapsedSecondsFrom(NOW - 1999, NOW),
  ]).toEqual([0, 0, 1]);
  expect(fullTimestamp(NOW, 'en-US').replaceAll('\u202f', ' ')).toBe('Jun 15, 2025, 12:00 PM');
});

it.each([
  ['MacIntel', 'mac'],
  ['Win32', 'windows'],
  ['Linux x86_64', 'other'],
  ['macos', 'other'],
  [undefined, 'other'],
])('takes %s for %s', (raw, platform) => expect(toOsPlatform(raw)).toBe(platform));
