import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { SearchableSelect } from './SearchableSelect';

afterEach(cleanup);

const rows = () => screen.queryAllByRole('menuitem').map(({ textContent }) => textContent);
const press = (key: string) => fireEvent.keyDown(document.activeElement!, { key });
const search = (value: string) => fireEvent.change(screen.getByRole('textbox'), { target: { value } });

function open(count: number, numberOf = (index: number) => index + 1) {
  const onValueChange = vi.fn();
  const options = Array.from({ length: count }, (_, index) => ({
    id: `id-${index + 1}`,
    label: `Row ${numberOf(index)}`,
    desc: 'Second line',
    disabled: index === 1,
  }));
  render(
    <SearchableSelect
      options={options}
      value="id-3"
      onValueChange={onValueChange}
      ariaLabel="Pick"
      emptyLabel="Nothing here"
      noMatchLabel="Nothing found"
    />,
  );
  fireEvent.keyDown(screen.getByRole('button', { name: 'Pick' }), { key: 'Enter' });
  return onValueChange;
}

it('shows a few rows first, then the whole list unless it is too long, and can search in any list', () => {
  open(60);
  expect(rows()).toHaveLength(5);
  screen.getByText('and 55 more — narrow with search');
  search(' ROW 1 ');
  expect(rows()).toHaveLength(6);
  expect(rows().at(-1)).toBe('Show 6 more…');
  fireEvent.click(screen.getByText('Show 6 more…'));
  expect(rows()).toHaveLength(11);
  search('second');
  expect(rows()).toEqual(['Nothing found']);
});

it('moves through field and rows with the arrow keys, and searches for text typed on a row', () => {
  const onValueChange = open(3);
  const field = screen.getByRole('textbox');
  expect(document.activeElement).toBe(field);
  press('ArrowUp');
  expect(document.activeElement?.textContent).toContain('Row 3');
  press('r');
  expect(document.activeElement).toBe(field);
  press('ArrowDown');
  press('ArrowUp');
  expect(document.activeElement).toBe(field);
  press('ArrowDown');
  press('Enter');
  expect(onValueChange).toHaveBeenCalledExactlyOnceWith('id-1');
  expect(rows()).toEqual([]);
});

it('chooses the first row that was found, or the one with exactly this name, if the user presses Enter in the field', () => {
  const onValueChange = open(60, (index) => 60 - index);
  press('Enter');
  search('nothing');
  press('Enter');
  expect(onValueChange).not.toHaveBeenCalled();
  search('row 1');
  press('Enter');
  expect(onValueChange).toHaveBeenCalledExactlyOnceWith('id-60');
});

it('searches for text that is typed after the pointer has left the rows, even if the user was writing before', () => {
  render(<textarea aria-label="Prompt" />);
  const prompt = screen.getByRole('textbox');
  prompt.focus();
  fireEvent.pointerDown(document.body);
  prompt.blur();
  open(3);
  const [row] = screen.getAllByRole('menuitem');
  fireEvent.pointerMove(row!, { pointerType: 'mouse' });
  fireEvent.pointerLeave(row!, { pointerType: 'mouse' });
  expect(document.activeElement).toBe(screen.getByRole('group'));
  press('r');
  expect(document.activeElement).toBe(screen.getByLabelText('Search options'));
});
