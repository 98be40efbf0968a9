// The state of the server dialog: its input, its submission, and the questions before it closes.
import { useRef, useState, type FormEvent } from 'react';
import { flushSync } from 'react-dom';
import type { HarnessMcpApplyResult, HarnessMcpServerView } from '@/shared/mcp/config';
import { errorMessage } from '@/ui/foundation/errorMessage';
import type { StagedMcpChange } from '@/ui/foundation/stores/stagedMcpChanges';
import { buildChange } from './buildChange';
import {
  changeServerKind,
  defaultFormState,
  deriveServerKind,
  type BaseFormState,
  type McpServerFormState,
  type ServerKind,
  type StdioFields,
  type UrlFields,
} from './formState';
import { type ValidationError, validateForm } from './validation';

export interface McpServerFormProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The server as it was when the dialog opened, or null to add one. A different object resets the form. */
  server: HarnessMcpServerView | null;
  /** Stages and applies the change. If that fails, the change stays staged. */
  onApply: (change: StagedMcpChange) => Promise<HarnessMcpApplyResult>;
  /** Whether the settings screen is saving or reloading. */
  saving: boolean;
  onDiscardQueued: () => void;
}

export interface FormUpdates {
  common: (fields: Partial<BaseFormState>) => void;
  stdio: (fields: Partial<StdioFields>) => void;
  url: (fields: Partial<UrlFields>) => void;
  kind: (kind: ServerKind) => void;
}

interface Input {
  form: McpServerFormState;
  formDirty: boolean;
  error: ValidationError | null;
}

type Opening = Pick<McpServerFormProps, 'open' | 'server'>;

const shouldResetForm = (last: Opening, now: Opening) => now.open && (!last.open || last.server !== now.server);
const shouldMarkClosed = (last: Opening, now: Opening) => last.open && !now.open;

const freshInput = (server: HarnessMcpServerView | null): Input => ({
  form: defaultFormState(server, deriveServerKind(server)),
  formDirty: false,
  error: null,
});

/** Removes the error of a field as soon as it no longer applies. A failed save is shown until the next try. */
function errorAfterEdit(error: ValidationError | null, form: McpServerFormState): ValidationError | null {
  if (!error?.field) return error;
  const refusal = validateForm(form);
  return refusal?.message === error.message ? refusal : null;
}

function useInput({ open, server }: Opening) {
  const [input, setInput] = useState(() => freshInput(server));
  const [last, setLast] = useState({ open, server });
  if (shouldResetForm(last, { open, server })) {
    setLast({ open, server });
    setInput(freshInput(server));
  } else if (shouldMarkClosed(last, { open, server })) setLast({ open, server });

  /** If a kind is given, the fields are ignored unless the form still has that kind. */
  const edit = (fields: Partial<BaseFormState & StdioFields & UrlFields>, kind?: ServerKind) =>
    setInput((now) => {
      if (kind && kind !== now.form.kind) return now;
      const form = { ...now.form, ...fields };
      return { form, formDirty: true, error: errorAfterEdit(now.error, form) };
    });
  const update: FormUpdates = {
    common: (fields) => edit(fields),
    stdio: (fields) => edit(fields, 'stdio'),
    url: (fields) => edit(fields, 'url'),
    kind: (kind) => setInput(({ form }) => ({ form: changeServerKind(kind, form), formDirty: true, error: null })),
  };
  return { ...input, update, setError: (error: ValidationError | null) => setInput((now) => ({ ...now, error })) };
}

export function useMcpServerForm({ open, onOpenChange, server, onApply, saving, onDiscardQueued }: McpServerFormProps) {
  const { form, formDirty, error, update, setError } = useInput({ open, server });
  const [applying, setApplying] = useState(false);
  const [lastApplyFailed, setLastApplyFailed] = useState(false);
  const [question, setQuestion] = useState({ open: false, text: '' });
  // A second click can arrive before `applying` is rendered.
  const submitLock = useRef(false);
  const busy = applying || saving;

  function dropRefusedChange(): void {
    if (lastApplyFailed) onDiscardQueued();
    setLastApplyFailed(false);
  }

  /** Returns the message of a failure. A conflict isn't one, because the settings screen handles it. */
  async function apply(): Promise<string | null> {
    try {
      const result = await onApply({ ...buildChange(form, server), before: server ?? undefined });
      return result.status === 'error' ? result.error || 'Could not save the configuration.' : null;
    } catch (thrown) {
      return errorMessage(thrown);
    }
  }

  async function submitMcpServerForm(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (submitLock.current || busy || !open) return;
    // Screen readers announce an alert when it appears, so remove the last one in case the same one follows.
    flushSync(() => setError(null));
    const refusal = validateForm(form);
    if (refusal) {
      flushSync(() => setError(refusal));
      document.querySelector<HTMLElement>('[aria-invalid]')?.focus();
      return;
    }
    submitLock.current = true;
    setApplying(true);
    // If the rejected change stayed staged, it would be applied together with this one, or merged into it.
    dropRefusedChange();
    const failure = await apply();
    submitLock.current = false;
    setApplying(false);
    if (failure === null) return onOpenChange(false);
    setError({ message: failure });
    setLastApplyFailed(true);
  }

  function closeMcpServerForm(): void {
    if (busy) return;
    if (lastApplyFailed) {
      setQuestion({ open: true, text: 'A save failed and your change is queued for retry. Discard it and close?' });
    } else if (formDirty) setQuestion({ open: true, text: 'You have unsaved changes in this form. Discard them?' });
    else onOpenChange(false);
  }

  function answerQuestion(discard: boolean): void {
    setQuestion({ ...question, open: false });
    if (!discard) return;
    dropRefusedChange();
    onOpenChange(false);
  }

  return { form, update, error, applying, busy, question, answerQuestion, submitMcpServerForm, closeMcpServerForm };
}
