// A number in the toolbar that the user can type, or change with the arrow keys.
import { useState, type KeyboardEvent } from 'react';
import { cn } from '@/ui/foundation/kit/cn';

interface NumberFieldProps {
  id: string;
  label: string;
  value: number;
  min: number;
  max: number;
  step?: number;
  disabled: boolean;
  /** Receives the typed number as an integer, even if it is out of range. */
  onCommit: (typed: number) => void;
  onStep: (direction: 1 | -1) => void;
  className: string;
}

export function NumberField({ label, value, onCommit, onStep, className, ...field }: NumberFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);

  const commit = () => {
    const number = Number.parseInt(typed ?? '', 10);
    setTyped(null);
    if (Number.isFinite(number)) onCommit(number);
  };

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key === 'Enter') {
      event.preventDefault();
      event.currentTarget.blur();
    } else if (event.key === 'ArrowUp' || event.key === 'ArrowDown') {
      event.preventDefault();
      setTyped(null);
      onStep(event.key === 'ArrowUp' ? 1 : -1);
    }
  };

  return (
    <input
      {...field}
      type="number"
      aria-label={label}
      value={typed ?? value}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={commit}
      onKeyDown={onKeyDown}
      className={cn(
        'h-6 rounded-md border border-transparent px-1 text-right text-xs transition-colors',
        'enabled:hover:border-border-emphasis focus:border-border-emphasis disabled:text-muted-foreground',
        '[&::-webkit-inner-spin-button]:m-0 [&::-webkit-inner-spin-button]:appearance-none',
        className,
      )}
    />
  );
}
