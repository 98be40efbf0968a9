// Renames a list row in place.
import { useCallback, useRef, useState, type KeyboardEvent } from 'react';
import { useExitToConversation } from '@/ui/foundation/exitToConversation';

/** Pass `titleRef` to the element that shows the title: it receives the focus when a key ends the renaming. */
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
      // `end` returns false on the blur that follows when a key has already ended the renaming.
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
  // After a click on a notification, the user continues in the conversation that it opens.
  useExitToConversation(true, onCommit);
  const onKeyDown = (event: KeyboardEvent) => {
    // Keep the keyboard shortcuts of the row and its list from reacting.
    event.stopPropagation();
    const end = { Enter: onCommit, Escape: onCancel }[event.key];
    if (!end || event.nativeEvent.isComposing) return;
    // The title receives the focus now, and the same key must not press it.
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
      onBlur={({ target }) => {
        // While another window has the focus, this field stays the active element, and the user may return to it.
        if (target !== document.activeElement) onCommit();
      }}
      onClick={(event) => event.stopPropagation()}
      className="h-full min-w-0 flex-1 rounded-md border border-accent bg-surface px-[7px] text-foreground outline-none"
    />
  );
}
