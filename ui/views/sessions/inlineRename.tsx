// Renaming a row of a list where it stands.
import { useCallback, useRef, useState, type KeyboardEvent } from 'react';

/** `titleRef` belongs on what shows the title: it gets the focus back when a key ended the renaming. */
export function useInlineRename(title: string, onCommit: (title: string) => void) {
  const [renaming, setRenaming] = useState(false);
  const [value, setValue] = useState('');
  const isOpen = useRef(false);
  const takesFocus = useRef(false);

  const end = () => {
    const wasOpen = isOpen.current;
    isOpen.current = false;
    takesFocus.current = document.activeElement instanceof HTMLInputElement;
    setRenaming(false);
    return wasOpen;
  };
  return {
    renaming,
    value,
    setValue,
    begin: () => {
      isOpen.current = true;
      setValue(title);
      setRenaming(true);
    },
    cancel: () => void end(),
    finish: () => {
      // The field also loses the focus when a key has ended the renaming.
      if (end() && value.trim() !== '') onCommit(value.trim());
    },
    titleRef: useCallback((element: HTMLElement | null) => {
      if (element && takesFocus.current) element.focus();
      takesFocus.current = false;
    }, []),
  };
}

interface InlineRenameInputProps {
  value: string;
  onChange(value: string): void;
  onCommit(): void;
  onCancel(): void;
  ariaLabel: string;
}

const selectAll = (input: HTMLInputElement | null) => {
  input?.focus();
  input?.select();
};

export function InlineRenameInput({ value, onChange, onCommit, onCancel, ariaLabel }: InlineRenameInputProps) {
  const onKeyDown = (event: KeyboardEvent) => {
    // The row and the list around it have keys of their own.
    event.stopPropagation();
    const end = { Enter: onCommit, Escape: onCancel }[event.key];
    if (!end || event.nativeEvent.isComposing) return;
    // The title takes the focus now, and must not be pressed by the same key.
    event.preventDefault();
    end();
  };
  return (
    <input
      ref={selectAll}
      aria-label={ariaLabel}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={onCommit}
      onClick={(event) => event.stopPropagation()}
      className="h-full min-w-0 flex-1 rounded-md border border-accent bg-surface px-[7px] text-foreground outline-none"
    />
  );
}
