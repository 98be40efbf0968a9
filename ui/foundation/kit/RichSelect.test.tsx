import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { RichSelect, type RichSelectOption } from './RichSelect';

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

it('appends and removes choices; an unavailable one can only be removed', async () => {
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
