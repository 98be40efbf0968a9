// A menu with a search field, for choosing from a list that may be long.
import { ChevronDown } from 'lucide-react';
import { useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { cn } from './cn';
import { ChoiceMark, DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from './DropdownMenu';
import { FIELD, WINDOW_MARGIN } from './menuClasses';
import { MenuSearchField, SEARCHED_SURFACE } from './MenuSearchField';

/** How many rows are shown at first. */
const SEARCHABLE_SELECT_PREVIEW = 5;
/** The highest number of rows that are ever shown. */
const SEARCHABLE_SELECT_EXPAND_LIMIT = 50;

export interface SearchableOption {
  /** Unique in the list. */
  id: string;
  /** The text that is searched. */
  label: string;
  /** A second line. */
  desc?: string;
  disabled?: boolean;
}

interface OptionListProps<T extends SearchableOption> {
  options: readonly T[];
  /** The id of the chosen option. */
  value: string;
  onValueChange: (id: string) => void;
  /** Renders a menu entry instead of the usual one. The entry has to report its choice itself. */
  renderOption?: (option: T, selected: boolean) => ReactNode;
  /** Placed beside the search field. */
  searchAction?: ReactNode;
  searchPlaceholder?: string;
  emptyLabel?: string;
  noMatchLabel?: string;
}

export interface SearchableSelectProps<T extends SearchableOption> extends OptionListProps<T> {
  placeholder?: string;
  disabled?: boolean;
  ariaLabel: string;
  /** Renders a button instead of the usual field. */
  renderTrigger?: (open: boolean, display: string) => ReactNode;
  menuClassName?: string;
}

export function SearchableSelect<T extends SearchableOption>(props: SearchableSelectProps<T>) {
  const { placeholder = '', disabled, ariaLabel, renderTrigger, menuClassName, ...list } = props;
  const [open, setOpen] = useState(false);
  const chosen = list.options.find(({ id }) => id === list.value);
  const display = chosen?.label ?? (list.value || placeholder);
  return (
    <DropdownMenu modal={false} open={open && !disabled} onOpenChange={setOpen}>
      <DropdownMenuTrigger asChild disabled={disabled} aria-label={ariaLabel}>
        {renderTrigger?.(open, display) ?? (
          <button type="button" aria-description={display} className={cn(FIELD, 'group')}>
            <span className={cn('min-w-0 flex-1 truncate', !chosen && 'text-muted-foreground')}>{display}</span>
            <ChevronDown
              aria-hidden
              className="size-3.5 text-muted-foreground transition-transform group-data-[state=open]:rotate-180"
            />
          </button>
        )}
      </DropdownMenuTrigger>
      <DropdownMenuContent
        {...SEARCHED_SURFACE}
        align="start"
        collisionPadding={WINDOW_MARGIN}
        onEscapeKeyDown={(event) => event.isComposing && event.preventDefault()}
        onKeyDownCapture={moveFocus}
        className={cn(
          'flex max-h-[min(320px,var(--radix-dropdown-menu-content-available-height))]',
          'max-w-[min(24rem,calc(100vw-2rem))] flex-col overflow-y-hidden p-0',
          menuClassName,
        )}
      >
        <OptionList {...list} />
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

const rowsOf = (menu: HTMLElement) => [...menu.querySelectorAll<HTMLElement>('[role=menuitem]:not([data-disabled])')];

/**
 * The arrow keys treat the field and the rows as one column. Text typed on a row goes to the search field, because a
 * row has the focus as soon as the pointer is on it.
 */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const { key, target, currentTarget: menu, nativeEvent, ctrlKey, metaKey, altKey } = event;
  const field = menu.querySelector('input');
  const rows = rowsOf(menu);
  const row = rows.indexOf(target as HTMLElement);
  if (row < 0 && target !== menu) {
    // Hide the key from the menu. Otherwise the menu would use letters for its own search, and Tab couldn't reach the
    // button beside the field.
    event.stopPropagation();
    const isSearched = target === field && field.value.trim() !== '';
    if (nativeEvent.isComposing || !(key === 'ArrowDown' || key === 'ArrowUp' || (key === 'Enter' && isSearched)))
      return;
    event.preventDefault();
    // As in the model menu, Enter chooses the first row that was found.
    if (key === 'Enter') rows[0]?.click();
    else rows.at(key === 'ArrowDown' ? 0 : -1)?.focus();
  } else if (row === 0 && key === 'ArrowUp') {
    event.stopPropagation();
    event.preventDefault();
    field?.focus();
  } else if (key === 'Backspace' || (key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey)) {
    event.stopPropagation();
    field?.focus();
  }
}

function OptionList<T extends SearchableOption>(props: OptionListProps<T>) {
  const { options, value, onValueChange, renderOption, searchPlaceholder, emptyLabel, noMatchLabel } = props;
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState('');
  const [isExpanded, setExpanded] = useState(false);
  const wanted = query.trim().toLowerCase();
  // If the whole name was typed, Enter must choose that one, even if "feature-10" is before "feature-1".
  const isExact = ({ label }: T) => label.toLowerCase() === wanted;
  const found = options
    .filter(({ label }) => label.toLowerCase().includes(wanted))
    .sort((one, other) => Number(isExact(other)) - Number(isExact(one)));
  const shown = found.slice(0, isExpanded ? SEARCHABLE_SELECT_EXPAND_LIMIT : SEARCHABLE_SELECT_PREVIEW);
  const hiddenCount = found.length - shown.length;
  const emptyText = (wanted && noMatchLabel) || emptyLabel;
  return (
    <>
      <MenuSearchField
        ref={field}
        aria-label={searchPlaceholder ?? 'Search options'}
        placeholder={searchPlaceholder ?? 'Search'}
        value={query}
        onQuery={setQuery}
      >
        {/* If `searchAction` is a button that disables itself when pressed, it loses the focus, and the next
            keystrokes would be lost. */}
        <span className="contents" onClick={() => field.current?.focus()}>
          {props.searchAction}
        </span>
      </MenuSearchField>
      <div role="menu" className="min-h-0 scroll-py-1 overflow-y-auto p-1">
        {shown.map((option) =>
          renderOption ? (
            renderOption(option, option.id === value)
          ) : (
            <OptionRow key={option.id} option={option} isSelected={option.id === value} onSelect={onValueChange} />
          ),
        )}
        {found.length === 0 && emptyText && (
          <DropdownMenuItem disabled className="text-muted-foreground data-disabled:opacity-100">
            {emptyText}
          </DropdownMenuItem>
        )}
        {hiddenCount > 0 &&
          (found.length <= SEARCHABLE_SELECT_EXPAND_LIMIT ? (
            <DropdownMenuItem
              onSelect={(event) => {
                event.preventDefault();
                // This row is about to disappear, so move the focus away from it first.
                field.current?.focus();
                setExpanded(true);
              }}
              className="text-muted-foreground"
            >
              {`Show ${hiddenCount} more…`}
            </DropdownMenuItem>
          ) : (
            <p onClick={() => field.current?.focus()} className="px-2 py-1 text-muted-foreground">
              {`and ${hiddenCount.toLocaleString()} more — narrow with search`}
            </p>
          ))}
      </div>
    </>
  );
}

interface OptionRowProps {
  option: SearchableOption;
  isSelected: boolean;
  onSelect(id: string): void;
}

const OptionRow = ({ option: { id, label, desc, disabled }, isSelected, onSelect }: OptionRowProps) => (
  <DropdownMenuItem disabled={disabled} aria-current={isSelected || undefined} onSelect={() => onSelect(id)}>
    <span className="min-w-0 flex-1">
      <span className="block truncate">{label}</span>
      {desc && <span className="block text-xs text-pretty text-muted-foreground">{desc}</span>}
    </span>
    <ChoiceMark isChosen={isSelected} />
  </DropdownMenuItem>
);
