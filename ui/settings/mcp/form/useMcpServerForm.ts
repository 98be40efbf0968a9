// The state of the server dialog: its input, its submit, and the questions that guard its closing.
import { useRef, useState } from 'react';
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
import { type Refusal, validateForm } from './validation';

export interface McpServerFormProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The server as it was when the dialog opened, or null to add one. Another object starts the form afresh. */
  server: HarnessMcpServerView | null;
  /** Stages and applies the change; after an error it stays staged. */
  onApply: (change: StagedMcpChange) => Promise<HarnessMcpApplyResult>;
  /** The screen saves or reloads. */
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
  error: Refusal | null;
}

type Opening = Pick<McpServerFormProps, 'open' | 'server'>;

const shouldResetForm = (last: Opening, now: Opening) => now.open && (!last.open || last.server !== now.server);
const shouldMarkClosed = (last: Opening, now: Opening) => last.open && !now.open;

const freshInput = (server: HarnessMcpServerView | null): Input => ({
  form: defaultFormState(server, deriveServerKind(server)),
  formDirty: false,
  error: null,
});

function useInput({ open, server }: Opening) {
  const [input, setInput] = useState(() => freshInput(server));
  const [last, setLast] = useState({ open, server });
  if (shouldResetForm(last, { open, server })) {
    setLast({ open, server });
    setInput(freshInput(server));
  } else if (shouldMarkClosed(last, { open, server })) setLast({ open, server });

  /** With a kind, the fields are dropped unless the form is still of that kind. */
  const edit = (fields: Partial<BaseFormState & StdioFields & UrlFields>, kind?: ServerKind) =>
    setInput((now) =>
      kind && kind !== now.form.kind
        ? now
        : {
            form: { ...now.form, ...fields },
            formDirty: true,
            // The message stays until the next try, but the field may be right by now.
            error: now.error && { message: now.error.message },
          },
    );
  const update: FormUpdates = {
    common: (fields) => edit(fields),
    stdio: (fields) => edit(fields, 'stdio'),
    url: (fields) => edit(fields, 'url'),
    kind: (kind) => setInput(({ form }) => ({ form: changeServerKind(kind, form), formDirty: true, error: null })),
  };
  return { ...input, update, setError: (error: Refusal | null) => setInput((now) => ({ ...now, error })) };
}

export function useMcpServerForm({ open, onOpenChange, server, onApply, saving, onDiscardQueued }: McpServerFormProps) {
  const { form, formDirty, error, update, setError } = useInput({ open, server });
  const [applying, setApplying] = useState(false);
  const [lastApplyFailed, setLastApplyFailed] = useState(false);
  const [question, setQuestion] = useState({ open: false, text: '' });
  // A second press can come before `applying` is drawn.
  const submitLock = useRef(false);
  const busy = applying || saving;

  function dropRefusedChange(): void {
    if (lastApplyFailed) onDiscardQueued();
    setLastApplyFailed(false);
  }

  /** Gives the text of a failure. A conflict is none here: the screen recovers from it. */
  async function apply(): Promise<string | null> {
    try {
      const result = await onApply({ ...buildChange(form, server), before: server ?? undefined });
      return result.status === 'error' ? result.error || 'Could not save the configuration.' : null;
    } catch (thrown) {
      return errorMessage(thrown);
    }
  }

  async function submitMcpServerForm(): Promise<void> {
    if (submitLock.current || busy || !open) return;
    // Screen readers announce an alert when it appears, so the last one goes before the same one comes again.
    flushSync(() => setError(null));
    const refusal = validateForm(form);
    if (refusal) {
      flushSync(() => setError(refusal));
      document.querySelector<HTMLElement>('[aria-invalid]')?.focus();
      return;
    }
    submitLock.current = true;
    setApplying(true);
    // Left staged, it would be applied beside this one, or be merged into it.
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
