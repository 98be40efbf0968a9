// The search field above the rows of a menu.
import { Search } from 'lucide-react';
import { useLayoutEffect, type ComponentProps, type RefObject } from 'react';

/**
 * Attributes for the element that contains the search field and the rows. An ARIA menu may only contain entries, so the
 * rows alone form the menu.
 */
export const SEARCHED_SURFACE = { role: 'group', 'aria-orientation': undefined, 'data-takes-text': '' } as const;

interface MenuSearchFieldProps extends Omit<ComponentProps<'input'>, 'ref' | 'onChange'> {
  ref: RefObject<HTMLInputElement | null>;
  onQuery(query: string): void;
}

/** The children are placed at the end of the field. */
export function MenuSearchField({ ref, onQuery, children, ...props }: MenuSearchFieldProps) {
  // A layout effect focuses the field early enough that no keystroke of a fast typist is lost.
  useLayoutEffect(() => ref.current?.focus({ preventScroll: true }), [ref]);
  return (
    <div className="flex h-9 shrink-0 items-center gap-2 border-b pr-2 pl-3">
      <Search aria-hidden className="size-3.5 text-muted-foreground" />
      <input
        ref={ref}
        autoComplete="off"
        spellCheck={false}
        onChange={({ target }) => onQuery(target.value)}
        className="min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted-foreground"
        {...props}
      />
      {children}
    </div>
  );
}
