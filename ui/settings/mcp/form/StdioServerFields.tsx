// The fields of a server that runs as a local process.
import { TriangleAlert } from 'lucide-react';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { SettingsField } from '../../layout';
import { RowList, TextField, TextInput } from './controls';
import type { StdioFormState } from './formState';
import { argumentLabel, LABELS } from './labels';
import { SecretRows } from './SecretRows';
import type { FormUpdates } from './useMcpServerForm';

interface StdioFieldsProps {
  form: StdioFormState;
  update: FormUpdates['stdio'];
}

/** The list in the settings shows "-y server" and the arguments "-y" and "server" alike, but only the latter work. */
const argumentWarning = (argument: string) =>
  /^\[?"|^-[^\s=]*\s+\S/.test(argument)
    ? 'This row is passed as one argument, exactly as typed. If it contains several, enter each in its own row, without quotation marks.'
    : undefined;

export const StdioServerFields = ({ form, update }: StdioFieldsProps) => (
  <>
    <Alert variant="warning" role="note">
      <TriangleAlert aria-hidden />
      <AlertDescription>
        This command will run on your computer when Vexel connects to the server. Only add MCP servers you trust.
      </AlertDescription>
    </Alert>
    <TextField
      label={LABELS.command}
      placeholder="npx"
      value={form.command}
      onChange={(command) => update({ command })}
    />
    <SettingsField label="Arguments">
      <RowList
        rows={form.args}
        onChange={(args) => update({ args })}
        newRow=""
        addLabel="+ Add argument"
        removeLabel="Remove argument"
        warningOf={argumentWarning}
      >
        {(argument, number, setArgument) => (
          <TextInput label={argumentLabel(number)} placeholder="argument" value={argument} onChange={setArgument} />
        )}
      </RowList>
    </SettingsField>
  </>
);

export const StdioAdvancedFields = ({ form, update }: StdioFieldsProps) => (
  <>
    <TextField label={LABELS.cwd} placeholder="/absolute/path" value={form.cwd} onChange={(cwd) => update({ cwd })} />
    <SettingsField label="Environment variables">
      <SecretRows of="env" rows={form.env} onChange={(env) => update({ env })} />
    </SettingsField>
  </>
);
