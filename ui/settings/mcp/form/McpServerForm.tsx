// The dialog for adding or editing an MCP server.
import { useRef, type FocusEvent } from 'react';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { ConfirmDialog } from '@/ui/foundation/kit/ConfirmDialog';
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@/ui/foundation/kit/Dialog';
import { SettingsField } from '../../layout';
import { AdvancedSettingsSection } from './AdvancedSettingsSection';
import { RefusedField, TextField } from './controls';
import type { McpServerFormState, ServerKind } from './formState';
import { LABELS } from './labels';
import { StdioServerFields } from './StdioServerFields';
import { focusOAuthFields, UrlServerFields } from './UrlServerFields';
import { useMcpServerForm, type FormUpdates, type McpServerFormProps } from './useMcpServerForm';
import { useProbeTools } from './useProbeTools';
import { computeHttpWarning } from './validation';

const KINDS = [
  { kind: 'url', label: 'Remote URL' },
  { kind: 'stdio', label: 'Local process (stdio)' },
] as const;

const KindSelector = ({ value, onChange }: { value: ServerKind; onChange: (kind: ServerKind) => void }) => (
  <SettingsField label="Connection">
    <div role="group" aria-label="Connection" className="grid grid-cols-2 gap-2">
      {KINDS.map(({ kind, label }) => (
        <Button
          key={kind}
          variant="outline"
          aria-pressed={kind === value}
          className={cn(kind === value ? 'border-accent bg-accent-soft' : 'font-normal text-muted-foreground')}
          onClick={() => onChange(kind)}
        >
          {label}
        </Button>
      ))}
    </div>
  </SettingsField>
);

/** Mounted again each time the dialog opens, so that the tools found for the previous server are forgotten. */
function FormBody({ form, update }: { form: McpServerFormState; update: FormUpdates }) {
  const body = useRef<HTMLDivElement>(null);
  const probe = useProbeTools(form);
  const warning = computeHttpWarning(form);

  // Only probe the URL when the user moves on within the form. If they switch to another window or close the dialog,
  // the URL may be incomplete, and a probe would delay the restart after saving.
  function onUrlBlur({ relatedTarget }: FocusEvent): void {
    if (body.current?.contains(relatedTarget)) probe.urlLeft();
  }

  return (
    <div
      ref={body}
      tabIndex={-1}
      className="@container min-h-0 overflow-y-auto border-t border-foreground/10 py-4 pr-2.5 pl-5 outline-none [scrollbar-gutter:stable]"
    >
      <div className="flex flex-col gap-3">
        <TextField
          label={LABELS.name}
          placeholder="my-mcp-server"
          disabled={!form.isNew}
          value={form.id}
          onChange={(id) => update.common({ id })}
        />
        {form.isNew && <KindSelector value={form.kind} onChange={update.kind} />}
        {form.kind === 'stdio' ? (
          <StdioServerFields form={form} update={update.stdio} />
        ) : (
          <UrlServerFields form={form} update={update.url} onUrlBlur={onUrlBlur} />
        )}
        <AdvancedSettingsSection
          form={form}
          update={update}
          probe={probe}
          onGoToOAuth={() => focusOAuthFields(body.current)}
        />
        {warning && (
          <Alert variant="warning">
            <AlertDescription>{warning}</AlertDescription>
          </Alert>
        )}
      </div>
    </div>
  );
}

function submitButtonLabel(isNew: boolean, applying: boolean): string {
  if (applying) return isNew ? 'Adding…' : 'Saving…';
  return isNew ? 'Add server' : 'Update server';
}

function focusFirstField(event: Event): void {
  if (!(event.target instanceof Element)) return;
  event.preventDefault();
  event.target.querySelector<HTMLElement>('input:enabled')?.focus();
}

export function McpServerForm(props: McpServerFormProps) {
  const { form, update, error, applying, busy, question, answerQuestion, submitMcpServerForm, closeMcpServerForm } =
    useMcpServerForm(props);
  return (
    <Dialog open={props.open} onOpenChange={closeMcpServerForm}>
      <DialogContent
        testId="mcp-server-form"
        preventCloseOnBackdropClick
        onOpenAutoFocus={focusFirstField}
        // Its top is fixed, so that the fields don't move when an error or a warning appears or disappears.
        className="mt-[12vh] max-h-[calc(88vh-32px)] max-w-150 gap-0 overflow-clip p-0"
      >
        <DialogHeader className="relative top-0 mx-5 my-0 pb-3">
          <DialogTitle>{form.isNew ? 'Add MCP server' : 'Edit MCP server'}</DialogTitle>
          <DialogDescription>Vexel saves this server and safely reloads the agent.</DialogDescription>
          <DialogCloseButton onClose={closeMcpServerForm} />
        </DialogHeader>
        <form noValidate onSubmit={(event) => void submitMcpServerForm(event)} className="contents">
          <RefusedField value={error?.field}>
            <FormBody form={form} update={update} />
          </RefusedField>
          {/* Outside the scrolling area, so that the error is always visible. */}
          {error && (
            <p
              role="alert"
              className="max-h-24 shrink-0 overflow-y-auto border-t bg-destructive/8 px-5 py-2 wrap-anywhere text-destructive"
            >
              {error.message}
            </p>
          )}
          <DialogFooter className="static m-0 border-t border-foreground/10 px-5 py-3">
            <Button variant="outline" disabled={busy} onClick={closeMcpServerForm}>
              Cancel
            </Button>
            <Button type="submit" busy={busy}>
              {submitButtonLabel(form.isNew, applying)}
            </Button>
          </DialogFooter>
        </form>
        <ConfirmDialog
          open={question.open}
          title={question.text}
          confirmLabel="OK"
          confirmVariant="destructive"
          onConfirm={() => answerQuestion(true)}
          onCancel={() => answerQuestion(false)}
        />
      </DialogContent>
    </Dialog>
  );
}
