import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { Button } from './Button';
import { Dialog, DialogContent, DialogTitle } from './Dialog';
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from './DropdownMenu';
import { decOverlay, getSnapshot, subscribe, trackOverlay } from './overlayGuard';
import { ResizableSplit } from './ResizableSplit';
import { RichSelect } from './RichSelect';
import { SelectMenu } from './SelectMenu';
import { SettingsChipGroup } from './SettingsChipGroup';
import { SettlingButtons } from './SettlingButtons';
import { Tooltip } from './Tooltip';

afterEach(() => {
  cleanup();
  localStorage.clear();
});

it('applies the look and attributes of a button to its single child', () => {
  render(
    <Button asChild variant="outline" size="sm" className="h-10">
      <a href="#x">Open</a>
    </Button>,
  );
  const link = screen.getByText('Open');
  expect(link.tagName).toBe('A');
  expect(link.dataset).toMatchObject({ slot: 'button', variant: 'outline', size: 'sm' });
  expect(link.classList).toContain('h-10');
  expect(link.classList).not.toContain('h-7');
});

it('counts overlays, never below zero and each handle only once', () => {
  const listener = vi.fn();
  const unsubscribe = subscribe(listener);
  decOverlay();
  expect(listener).not.toHaveBeenCalled();
  const [first, second] = [trackOverlay(), trackOverlay()];
  first.close();
  first.close();
  expect(getSnapshot()).toBe(true);
  second.close();
  expect(getSnapshot()).toBe(false);
  expect(listener).toHaveBeenCalledTimes(4);
  unsubscribe();
});

it('keeps native views hidden until the dialog and the menu in it have closed', () => {
  const view = (dialog: boolean, menu: boolean) => (
    <Dialog open={dialog}>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>Title</DialogTitle>
        <DropdownMenu open={menu}>
          <DropdownMenuTrigger>Menu</DropdownMenuTrigger>
          <DropdownMenuContent>
            <DropdownMenuItem>Item</DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      </DialogContent>
    </Dialog>
  );
  const { rerender } = render(view(true, true));
  expect(getSnapshot()).toBe(true);
  rerender(view(true, false));
  expect(screen.queryByText('Item')).toBeNull();
  expect(getSnapshot()).toBe(true);
  rerender(view(false, false));
  expect(getSnapshot()).toBe(false);
});

it('chooses an entry of a menu by a click, but not by the end of the press that opened the menu', () => {
  const choose = vi.fn();
  render(
    <DropdownMenu open>
      <DropdownMenuTrigger>Menu</DropdownMenuTrigger>
      <DropdownMenuContent>
        <DropdownMenuItem onSelect={choose}>Item</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>,
  );
  fireEvent.pointerUp(screen.getByText('Item'));
  expect(choose).not.toHaveBeenCalled();
  fireEvent.click(screen.getByText('Item'));
  expect(choose).toHaveBeenCalledOnce();
});

it.each([
  { prevent: false, closedBy: ['backdrop', 'escape'] },
  { prevent: true, closedBy: ['escape'] },
])('closes a dialog by $closedBy', async ({ prevent, closedBy }) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const onOpenChange = vi.fn();
  render(
    <Dialog open onOpenChange={onOpenChange}>
      <DialogContent preventCloseOnBackdropClick={prevent} aria-describedby={undefined}>
        <DialogTitle>Title</DialogTitle>
      </DialogContent>
    </Dialog>,
  );
  // The dialog starts to listen for presses outside, and responds to one, in a later task.
  const later = () => new Promise((resolve) => setTimeout(resolve, 5));
  const backdrop = document.querySelector('[data-slot=dialog-overlay]')!;
  await later();
  // The first press completes the double click that opened the dialog.
  for (const pause of [120, 1000]) {
    vi.setSystemTime(Date.now() + pause);
    fireEvent.pointerDown(backdrop);
    fireEvent.click(backdrop);
    await later();
  }
  vi.useRealTimers();
  fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' });
  expect(onOpenChange.mock.calls).toEqual(closedBy.map(() => [false]));
});

it('shows the chosen label or the placeholder, and reports a choice', async () => {
  const onChange = vi.fn();
  const options = [
    { id: 'a', label: 'Auto' },
    { id: 'b', label: 'Fast', description: 'Quick answers' },
  ];
  const { rerender } = render(<SelectMenu value="x" options={options} onChange={onChange} testId="model" />);
  const trigger = screen.getByTestId('model-trigger');
  expect(trigger.textContent).toBe('Select…');
  rerender(<SelectMenu value="a" options={options} onChange={onChange} testId="model" placeholder="Choose" />);
  expect(trigger.textContent).toBe('Auto');
  fireEvent.keyDown(trigger, { key: 'Enter' });
  fireEvent.click(await screen.findByTestId('model-option-b'));
  expect(onChange).toHaveBeenCalledExactlyOnceWith('b');
});

it('reports a chosen chip, but nothing while disabled', () => {
  const onChange = vi.fn();
  const group = (disabled: boolean) => (
    <SettingsChipGroup
      name="view"
      label="Diff view"
      value="split"
      options={[
        { value: 'split', label: 'Split' },
        { value: 'inline', label: 'Inline', testId: 'inline' },
      ]}
      onChange={onChange}
      disabled={disabled}
    />
  );
  const { rerender } = render(group(true));
  fireEvent.click(screen.getByTestId('inline'));
  expect(onChange).not.toHaveBeenCalled();
  rerender(group(false));
  fireEvent.click(screen.getByTestId('inline'));
  expect(onChange).toHaveBeenCalledExactlyOnceWith('inline');
});

const PlainDialog = ({ open }: { open: boolean }) => (
  <Dialog open={open}>
    <DialogContent aria-describedby={undefined}>
      <DialogTitle>Title</DialogTitle>
      <button>Inside</button>
    </DialogContent>
  </Dialog>
);

it.each([
  { user: 'has pressed a button', expected: 'Opener' },
  { user: 'was writing when they clicked the button', wasWriting: true, expected: 'Text' },
  { user: 'has moved the focus elsewhere since', movesOn: true, expected: 'Elsewhere' },
])('moves the focus to “$expected” after a dialog if the user $user', async ({ wasWriting, movesOn, expected }) => {
  const view = (open: boolean) => (
    <>
      <textarea defaultValue="Text" />
      <button>Opener</button>
      <button>Elsewhere</button>
      <PlainDialog open={open} />
    </>
  );
  const { rerender } = render(view(false));
  if (wasWriting) screen.getByText('Text').focus();
  fireEvent.pointerDown(screen.getByText('Opener'));
  screen.getByText('Opener').focus();
  rerender(view(true));
  expect(document.activeElement?.textContent).toBe('Inside');
  rerender(view(false));
  if (movesOn) screen.getByText('Elsewhere').focus();
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(document.activeElement?.textContent).toBe(expected);
});

it('never continues a text behind a dialog, not even from a list that the dialog has opened', () => {
  const view = (open: boolean) => (
    <>
      <textarea defaultValue="Text" />
      <Dialog open={open}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Title</DialogTitle>
          <RichSelect mode="single" options={[{ id: 'a', label: 'One' }]} value="a" onValueChange={() => {}} />
        </DialogContent>
      </Dialog>
    </>
  );
  const { rerender } = render(view(false));
  screen.getByText('Text').focus();
  fireEvent.pointerDown(document.body);
  rerender(view(true));
  fireEvent.click(screen.getByRole('button'));
  const option = screen.getByRole('option');
  expect(document.activeElement).toBe(option);
  fireEvent.keyDown(option, { key: 'x' });
  expect(document.activeElement).toBe(option);
});

it('continues the text if the user types while a dialog fades out, whatever has the focus in it', () => {
  render(
    <>
      <textarea defaultValue="Text" />
      <div role="dialog" data-state="closed" tabIndex={-1}>
        <input />
      </div>
    </>,
  );
  const dialog = screen.getByRole('dialog');
  for (const focused of [dialog, dialog.querySelector('input')!]) {
    screen.getByText('Text').focus();
    fireEvent.pointerDown(document.body);
    focused.focus();
    fireEvent.keyDown(focused, { key: 'x' });
    expect(document.activeElement).toBe(screen.getByText('Text'));
  }
});

it.each([
  {
    clicked: 'code, which is read-only',
    element: <div role="textbox" tabIndex={-1} data-testid="it" />,
  },
  { clicked: 'a checkbox', element: <input type="checkbox" data-testid="it" /> },
])('continues the text if the user types after a click on $clicked', ({ element }) => {
  render(
    <>
      <textarea defaultValue="Text" />
      {element}
    </>,
  );
  screen.getByText('Text').focus();
  const clicked = screen.getByTestId('it');
  fireEvent.pointerDown(clicked);
  clicked.focus();
  fireEvent.keyDown(clicked, { key: 'x' });
  expect(document.activeElement).toBe(screen.getByText('Text'));
});

it('continues the text if the user types after Tab, unless they have pressed a button with the keyboard', () => {
  render(
    <>
      <div contentEditable suppressContentEditableWarning tabIndex={0} role="textbox">
        Text
        <button>Remove file</button>
      </div>
      <button>Attach files</button>
    </>,
  );
  const text = screen.getByRole('textbox');
  const typeAfterTab = (button: HTMLElement, ...keys: string[]) => {
    text.focus();
    fireEvent.keyDown(text, { key: 'Tab' });
    button.focus();
    for (const key of keys) fireEvent.keyDown(document.activeElement!, { key });
    return document.activeElement;
  };
  for (const button of screen.getAllByRole('button')) {
    expect(typeAfterTab(button, 'Tab', 'Shift', 'X')).toBe(text);
    expect(typeAfterTab(button, ' ', 'x')).toBe(button);
    expect(typeAfterTab(button, 'Enter', 'x')).toBe(button);
  }
});

it('continues the text after a click, even if the user has pressed an arrow key on a button before', () => {
  render(
    <>
      <textarea defaultValue="Text" />
      <button>Button</button>
    </>,
  );
  screen.getByText('Text').focus();
  const button = screen.getByText('Button');
  fireEvent.pointerDown(button);
  button.focus();
  for (const key of ['ArrowDown', 'x']) fireEvent.keyDown(button, { key });
  expect(document.activeElement).toBe(button);
  fireEvent.pointerDown(document.body);
  button.blur();
  fireEvent.keyDown(document.body, { key: 'x' });
  expect(document.activeElement).toBe(screen.getByText('Text'));
});

it('continues the prompt instead of the terminal after a click on the conversation', () => {
  render(
    <>
      <main>
        <p>Reply</p>
        <div contentEditable suppressContentEditableWarning tabIndex={0}>
          Prompt
        </div>
      </main>
      <p>Changes</p>
      <textarea className="xterm-helper-textarea" defaultValue="Terminal" />
    </>,
  );
  const typeAfterClick = (clicked: string) => {
    screen.getByText('Terminal').focus();
    fireEvent.pointerDown(screen.getByText(clicked));
    (document.activeElement as HTMLElement).blur();
    fireEvent.keyDown(document.body, { key: 'x' });
    return document.activeElement?.textContent;
  };
  expect(['Reply', 'Changes'].map(typeAfterClick)).toEqual(['Prompt', 'Terminal']);
});

it('continues in a web page what began there, never in the prompt', () => {
  const view = (hasPage: boolean) => (
    <>
      <main>
        <p>Reply</p>
        <div contentEditable suppressContentEditableWarning tabIndex={0}>
          Prompt
        </div>
      </main>
      {hasPage && (
        <div data-takes-text="view" tabIndex={-1}>
          Page
        </div>
      )}
      <button>Button</button>
    </>
  );
  const { rerender } = render(view(true));
  const button = screen.getByText('Button');
  const typeAfter = (leave: () => void) => {
    screen.getByText('Prompt').focus();
    fireEvent.pointerDown(screen.getByText('Page'));
    screen.getByText('Page').focus();
    leave();
    fireEvent.keyDown(document.activeElement!, { key: 'x' });
    return document.activeElement === document.body ? 'Nothing' : document.activeElement?.textContent;
  };
  const click = () => {
    fireEvent.pointerDown(button);
    button.focus();
  };
  expect(typeAfter(click)).toBe('Page');
  // The page doesn't pass on the Tab key with which the user leaves it.
  expect(typeAfter(() => button.focus())).toBe('Page');
  expect(typeAfter(() => fireEvent.pointerDown(screen.getByText('Reply')))).toBe('Prompt');
  const close = (isWriting: boolean) => {
    screen.getByText('Page').toggleAttribute('data-is-writing', isWriting);
    click();
    rerender(view(false));
  };
  expect(typeAfter(() => close(true))).toBe('Nothing');
  rerender(view(true));
  expect(typeAfter(() => close(false))).toBe('Prompt');
  rerender(view(true));
  const closeWithMenu = () => {
    screen.getByText('Page').toggleAttribute('data-is-writing', true);
    click();
    // The menu covers the page.
    close(false);
  };
  expect(typeAfter(closeWithMenu)).toBe('Nothing');
  rerender(view(true));
  const readOn = () => {
    close(true);
    fireEvent.pointerDown(document.body);
  };
  expect(typeAfter(readOn)).toBe('Prompt');
  rerender(view(true));
  const comeBack = () => {
    close(true);
    click();
    rerender(view(true));
    screen.getByText('Page').toggleAttribute('data-is-writing', true);
  };
  expect(typeAfter(comeBack)).toBe('Page');
});

it("leaves the caret in the shell's file dialog, which makes the text unreachable", () => {
  render(
    <>
      <div contentEditable suppressContentEditableWarning tabIndex={0} role="textbox" />
      <div tabIndex={-1} data-testid="dialog" />
    </>,
  );
  const text = screen.getByRole('textbox');
  const dialog = screen.getByTestId('dialog');
  text.focus();
  fireEvent.pointerDown(dialog);
  dialog.focus();
  document.getSelection()!.selectAllChildren(dialog);
  vi.spyOn(text, 'focus').mockReturnValue();
  fireEvent.keyDown(dialog, { key: 'x' });
  expect(document.getSelection()!.anchorNode).toBe(dialog);
});

it('lets a modal menu use the letters, because the text is out of reach', async () => {
  render(
    <>
      <textarea defaultValue="Text" />
      <SelectMenu value="a" options={['Ask', 'Full'].map((label) => ({ id: label, label }))} onChange={() => {}} />
    </>,
  );
  screen.getByText('Text').focus();
  fireEvent.pointerDown(screen.getByRole('button'), { button: 0, ctrlKey: false });
  await expect.poll(() => document.activeElement?.role).toBe('menu');
  fireEvent.keyDown(document.activeElement!, { key: 'f' });
  await expect.poll(() => document.activeElement?.textContent).toBe('Full');
});

it('moves the focus to the new composer if another one was replaced while the dialog was open', async () => {
  const view = (composer: string, open: boolean) => (
    <main>
      <div key={composer} contentEditable suppressContentEditableWarning tabIndex={0}>
        {composer}
      </div>
      <PlainDialog open={open} />
    </main>
  );
  const { rerender } = render(view('Old', false));
  screen.getByText('Old').focus();
  rerender(view('Old', true));
  rerender(view('New', true));
  rerender(view('New', false));
  await waitFor(() => expect(document.activeElement).toBe(screen.getByText('New')));
});

it('keeps the focus in a dialog if the button that opened another dialog above it is gone', async () => {
  const view = (servers: string[], asking: boolean) => (
    <>
      <button>Covered</button>
      <Dialog open>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Servers</DialogTitle>
          {servers.map((name) => (
            <button key={name}>Remove {name}</button>
          ))}
        </DialogContent>
      </Dialog>
      <Dialog open={asking}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Really?</DialogTitle>
          <button>OK</button>
        </DialogContent>
      </Dialog>
    </>
  );
  const { rerender } = render(view(['one'], false));
  expect(document.activeElement?.textContent).toBe('Remove one');
  rerender(view(['one'], true));
  expect(document.activeElement?.textContent).toBe('OK');
  rerender(view([], false));
  const dialog = screen.getByRole('dialog', { name: 'Servers' });
  await waitFor(() => expect(document.activeElement).toBe(dialog));
  screen.getByText('Covered').focus();
  expect(document.activeElement).toBe(dialog);
});

it('renders the child without a tooltip if there is no text', () => {
  const { rerender } = render(
    <Tooltip content="">
      <button>One</button>
    </Tooltip>,
  );
  expect(screen.getByText('One').hasAttribute('data-state')).toBe(false);
  rerender(
    <Tooltip content="Explained" open>
      <button>One</button>
    </Tooltip>,
  );
  expect(screen.getByRole('tooltip').textContent).toBe('Explained');
});

it('does not reopen a tooltip if its trigger lost the focus while the tooltip was kept closed', () => {
  const hint = (open?: boolean) => (
    <Tooltip content="Explained" open={open}>
      <button>One</button>
    </Tooltip>
  );
  const { rerender } = render(hint());
  fireEvent.focus(screen.getByText('One'), { relatedTarget: document.body });
  screen.getByRole('tooltip');
  rerender(hint(false));
  fireEvent.blur(screen.getByText('One'));
  rerender(hint());
  expect(screen.queryByRole('tooltip')).toBeNull();
});

it('explains a button that the user moves to, but not one that regains the focus', () => {
  render(
    <Tooltip content="Explained">
      <button>One</button>
    </Tooltip>,
  );
  fireEvent.focus(screen.getByText('One'), { relatedTarget: null });
  expect(screen.queryByRole('tooltip')).toBeNull();
  fireEvent.focus(screen.getByText('One'), { relatedTarget: document.body });
  screen.getByRole('tooltip');
});

it('closes a tooltip as soon as the pointer leaves its trigger, because it may cover another control', async () => {
  render(
    <Tooltip content="Explained">
      <button>Go</button>
    </Tooltip>,
  );
  const trigger = screen.getByRole('button');
  fireEvent.pointerMove(trigger);
  await screen.findByRole('tooltip');
  fireEvent.pointerLeave(trigger);
  expect(screen.queryByRole('tooltip')).toBeNull();
});

it('describes a button by its tooltip, unless that repeats the button’s name', () => {
  render(
    <>
      <Tooltip content="Explained" open>
        <button>One</button>
      </Tooltip>
      <Tooltip content="Two" open>
        <button aria-label="Two" />
      </Tooltip>
    </>,
  );
  const described = screen.getAllByRole('button').map((button) => button.hasAttribute('aria-describedby'));
  expect(described).toEqual([true, false]);
});

it('puts the panes in order, limits the width and changes it with the keys', () => {
  const onCollapsedChange = vi.fn();
  const split = (side: 'left' | 'right', collapsed = false) => (
    <ResizableSplit
      side={side}
      primaryName="pane"
      storageKey="test.width"
      defaultWidth={300}
      primaryMinWidth={200}
      primaryMaxWidth={side === 'left' ? 310 : undefined}
      collapsed={collapsed}
      onCollapsedChange={onCollapsedChange}
      hideDividerWhenCollapsed
      primary="pane"
      secondary="rest"
    />
  );
  const { rerender } = render(split('left'));
  const value = (name: string) => screen.getByRole('separator').getAttribute(`aria-value${name}`);
  expect(screen.getByTestId('resizable-split').textContent).toBe('panerest');
  fireEvent.keyDown(screen.getByRole('separator'), { key: 'ArrowRight' });
  expect([value('now'), value('min'), value('max')]).toEqual(['310', '200', '310']);
  expect(localStorage.getItem('test.width')).toBe('310');

  rerender(split('right'));
  expect(screen.getByTestId('resizable-split').textContent).toBe('restpane');
  fireEvent.keyDown(screen.getByRole('separator'), { key: 'ArrowRight' });
  expect([value('now'), value('max')]).toEqual(['294', null]);

  rerender(split('right', true));
  expect(screen.queryByRole('separator')).toBeNull();
});

it('shrinks both panes if there is not enough room for their minimum widths', () => {
  const width = vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(404);
  const minimums = { primaryMinWidth: 200, secondaryMinWidth: 600 };
  render(
    <ResizableSplit
      {...minimums}
      primaryName="pane"
      storageKey="test.width"
      defaultWidth={900}
      primary="pane"
      secondary="rest"
    />,
  );
  width.mockRestore();
  expect(screen.getByTestId('resizable-split-primary').style.width).toBe('100px');
});

it('ignores clicks on buttons that have just appeared, however long the browser takes to draw them', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const frames = vi.spyOn(globalThis, 'requestAnimationFrame').mockReturnValue(0);
  try {
    const drawFrame = () => frames.mock.lastCall![0](0);
    render(<SettlingButtons role="group" />);
    await Promise.resolve();
    const isPaused = () => 'settling' in screen.getByRole('group').dataset;
    for (let frame = 1; frame <= 5; frame += 1) {
      vi.advanceTimersByTime(10_000);
      expect(isPaused()).toBe(true);
      drawFrame();
    }
    vi.advanceTimersByTime(499);
    expect(isPaused()).toBe(true);
    vi.advanceTimersByTime(1);
    expect(isPaused()).toBe(false);
  } finally {
    frames.mockRestore();
    vi.useRealTimers();
  }
});
