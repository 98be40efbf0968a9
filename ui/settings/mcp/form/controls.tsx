// The building blocks of the server form: its fields and rows.
import { X } from 'lucide-react';
import { createContext, use, useId, useRef, type ComponentProps, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { FIELD } from '@/ui/foundation/kit/menuClasses';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { RichSelect } from '@/ui/foundation/kit/RichSelect';
import { Hint, SettingsField } from '../../layout';
import type { Choices } from './options';

export const STORED_PLACEHOLDER = '••••• stored';
export const TWO_COLUMNS = 'grid grid-cols-1 gap-3 @md:grid-cols-2';

/** The label of the field that failed the validation. */
export const RefusedField = createContext<string | undefined>(undefined);

interface TextInputProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  label: string;
  value: string;
  onChange: (value: string) => void;
}

export const TextInput = ({ label, onChange, className, ...props }: TextInputProps) => (
  <input
    type="text"
    aria-label={label}
    aria-invalid={use(RefusedField) === label || undefined}
    autoComplete="off"
    spellCheck={false}
    onChange={(event) => onChange(event.target.value)}
    className={cn(FIELD, 'block min-w-0', className)}
    {...props}
  />
);

export function TextField({ hint, action, ...input }: TextInputProps & { hint?: string; action?: ReactNode }) {
  const hintId = useId();
  return (
    <SettingsField label={input.label}>
      <div className="flex items-center gap-2">
        <TextInput aria-describedby={hint && hintId} {...input} />
        {action}
      </div>
      {hint && <Hint id={hintId}>{hint}</Hint>}
    </SettingsField>
  );
}

interface SelectFieldProps<Value extends string> {
  label: string;
  options: Choices<Value>;
  value: Value;
  onChange: (value: Value) => void;
}

export const SelectField = <Value extends string>({ label, options, value, onChange }: SelectFieldProps<Value>) => (
  <SettingsField label={label}>
    <RichSelect
      mode="single"
      ariaLabel={label}
      options={options}
      value={value}
      onValueChange={(id) => onChange((options.find((option) => option.id === id) ?? options[0]).id)}
    />
  </SettingsField>
);

const RowRemoveButton = ({ label, onRemove }: { label: string; onRemove: () => void }) => (
  <IconButton label={label} icon={<X />} withTooltip={false} {...oncePerGesture(onRemove)} />
);

const AddRowLink = (props: ComponentProps<'button'>) => (
  <Button variant="link" size="xs" className="self-start px-0" {...props} />
);

interface RowListProps<Row> {
  rows: Row[];
  onChange: (rows: Row[]) => void;
  newRow: Row;
  addLabel: string;
  /** The row's number is appended to this. */
  removeLabel: string;
  /** Returns a warning to show below the row. */
  warningOf?: (row: Row) => string | undefined;
  children: (row: Row, number: number, setRow: (row: Row) => void) => ReactNode;
}

export function RowList<Row>({
  rows,
  onChange,
  newRow,
  addLabel,
  removeLabel,
  warningOf,
  children,
}: RowListProps<Row>) {
  const list = useRef<HTMLDivElement>(null);
  const addLink = useRef<HTMLButtonElement>(null);
  function add(): void {
    flushSync(() => onChange([...rows, newRow]));
    list.current?.children[rows.length]?.querySelector('input')?.focus();
  }
  function remove(index: number): void {
    // React identifies the rows by their position, so it always removes the last row's elements. Only if the focus is
    // there would it be lost.
    if (index === rows.length - 1) addLink.current?.focus();
    onChange(rows.toSpliced(index, 1));
  }
  return (
    <div ref={list} className="flex flex-col gap-1.5">
      {rows.map((row, index) => (
        <div key={index}>
          <div className="flex items-center gap-1.5">
            {children(row, index + 1, (changed) => onChange(rows.with(index, changed)))}
            <RowRemoveButton label={`${removeLabel} ${index + 1}`} onRemove={() => remove(index)} />
          </div>
          {warningOf?.(row) && (
            <p role="alert" className="py-1 text-xs wrap-anywhere text-attention">
              {warningOf(row)}
            </p>
          )}
        </div>
      ))}
      <AddRowLink ref={addLink} onClick={add}>
        {addLabel}
      </AddRowLink>
    </div>
  );
}
