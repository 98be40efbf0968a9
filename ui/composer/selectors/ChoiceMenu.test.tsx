import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { ChoiceMenu } from './ChoiceMenu';

afterEach(cleanup);

const choices = [
  { id: 'default', label: 'Ask first' },
  { id: 'yolo', label: 'Full access' },
];

it.each([
  { user: 'goes on typing', keys: ['f'], focused: 'Text' },
  { user: 'moves to the menu with an arrow key', keys: ['ArrowDown', 'f'], focused: 'Full access' },
])('moves the focus to “$focused” if the menu was opened by a click and the user $user', async ({ keys, focused }) => {
  render(
    <>
      <textarea defaultValue="Text" />
      <ChoiceMenu label="Mode" title="Mode" choices={choices} value="default" />
    </>,
  );
  screen.getByText('Text').focus();
  fireEvent.pointerDown(screen.getByRole('button'), { button: 0, ctrlKey: false });
  await expect.poll(() => document.activeElement?.role).toBe('menu');
  for (const key of keys) fireEvent.keyDown(document.activeElement!, { key });
  await expect.poll(() => document.activeElement?.textContent).toBe(focused);
});

it.each([
  { user: 'chooses an entry', key: 'Enter' },
  { user: 'presses Escape', key: 'Escape' },
])('moves the focus to the text if the menu was opened with the keyboard and the user $user', async ({ key }) => {
  render(
    <main>
      <div contentEditable="true" tabIndex={0} suppressContentEditableWarning>
        Text
      </div>
      <ChoiceMenu label="Mode" title="Mode" choices={choices} value="default" />
    </main>,
  );
  screen.getByRole('button').focus();
  fireEvent.keyDown(screen.getByRole('button'), { key: 'Enter' });
  await expect.poll(() => document.activeElement?.textContent).toBe('Ask first');
  fireEvent.keyDown(document.activeElement!, { key });
  await expect.poll(() => document.activeElement?.textContent).toBe('Text');
});

it.each([
  { user: 'goes on typing', key: 'x' },
  { user: 'chooses an entry', key: 'Enter' },
])('moves the focus from a terminal to the text if the user clicks the button and $user', async ({ key }) => {
  render(
    <>
      <textarea className="xterm-helper-textarea" />
      <main>
        <div contentEditable="true" tabIndex={0} suppressContentEditableWarning>
          Text
        </div>
        <ChoiceMenu label="Mode" title="Mode" choices={choices} value="default" />
      </main>
    </>,
  );
  document.querySelector('textarea')!.focus();
  fireEvent.pointerDown(screen.getByRole('button'), { button: 0, ctrlKey: false });
  await expect.poll(() => document.activeElement?.role).toBe('menu');
  fireEvent.keyDown(key === 'x' ? document.activeElement! : screen.getAllByRole('menuitem')[0]!, { key });
  await expect.poll(() => document.activeElement?.textContent).toBe('Text');
});
