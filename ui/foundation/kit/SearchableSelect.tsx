// A choice from a list that may be long: a menu with a field to search in.
import type { ReactNode } from 'react';

export interface SearchableOption {
  /** Unique in the list. */
  id: string;
  /** What the search looks at. */
  label: string;
  /** A second line. */
  desc?: string;
  disabled?: boolean;
}

export interface SearchableSelectProps<T extends SearchableOption> {
  options: readonly T[];
  /** An option's id. */
  value: string;
  onValueChange: (id: string) => void;
  placeholder?: string;
  disabled?: boolean;
  ariaLabel: string;
  renderTrigger?: (open: boolean, display: string) => ReactNode;
  renderOption?: (option: T, selected: boolean) => ReactNode;
  /** Stands beside the search field. */
  searchAction?: ReactNode;
  searchPlaceholder?: string;
  emptyLabel?: string;
  noMatchLabel?: string;
  menuClassName?: string;
}

export const SearchableSelect = <T extends SearchableOption>({ value }: SearchableSelectProps<T>) => value;
