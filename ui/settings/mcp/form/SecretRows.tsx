// The rows for environment variables or headers, each with a name and a secret value.
import { Button } from '@/ui/foundation/kit/Button';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { RowList, STORED_PLACEHOLDER, TextInput } from './controls';
import { NEW_SECRET_ROW, type SecretEntryRow } from './formState';
import { secretLabel } from './labels';

const TEXTS = {
  env: {
    name: 'KEY',
    value: 'value',
    add: '+ Add env var',
    remove: 'Remove environment variable',
  },
  headers: { name: 'Header', value: 'Value', add: '+ Add header', remove: 'Remove header' },
};

interface SecretRowsProps {
  of: keyof typeof TEXTS;
  rows: SecretEntryRow[];
  onChange: (rows: SecretEntryRow[]) => void;
}

const isRenamed = ({ name, savedName = name }: SecretEntryRow) => name !== savedName && name.trim() !== savedName;
const showsStoredValue = (row: SecretEntryRow) => row.hasStoredValue && !isRenamed(row);

const renameWarning = (row: SecretEntryRow) =>
  isRenamed(row) && !row.value && !row.clear
    ? `Saving will delete the value stored for ${row.savedName}. Enter it again to keep it under the new name.`
    : undefined;

export function SecretRows({ of, rows, onChange }: SecretRowsProps) {
  const texts = TEXTS[of];
  return (
    <RowList
      rows={rows}
      onChange={onChange}
      newRow={NEW_SECRET_ROW}
      addLabel={texts.add}
      removeLabel={texts.remove}
      warningOf={renameWarning}
    >
      {(row, number, setRow) => (
        <>
          <TextInput
            label={secretLabel(of, number, 'name')}
            placeholder={texts.name}
            value={row.name}
            onChange={(name) => setRow({ ...row, name })}
          />
          <TextInput
            type="password"
            label={secretLabel(of, number, 'value')}
            placeholder={showsStoredValue(row) ? STORED_PLACEHOLDER : texts.value}
            className={row.clear && !isRenamed(row) ? 'placeholder:line-through' : undefined}
            value={row.value}
            onChange={(value) => setRow({ ...row, value, clear: false })}
          />
          <Button
            variant="ghost"
            size="xs"
            className="w-14 text-muted-foreground"
            disabled={of === 'env' && !showsStoredValue(row) && !row.value}
            // "Cancel" turns into "Clear" under the pointer, and a double click must not delete the stored value.
            {...oncePerGesture(() => setRow({ ...row, value: '', clear: !row.value }))}
          >
            {row.value ? 'Cancel' : 'Clear'}
          </Button>
        </>
      )}
    </RowList>
  );
}
