// A list of tools to select from. Until the server has named its tools, this shows the state of the probe instead.
import { useRef } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { FIELD } from '@/ui/foundation/kit/menuClasses';
import { RichSelect } from '@/ui/foundation/kit/RichSelect';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { Hint } from '../../layout';
import { buildToolOptions } from './options';
import type { ProbeTools } from './useProbeTools';

const NO_DCR_GUIDANCE_PATTERN = /dynamic client registration|RFC 7591/i;
const PLACEHOLDER_BOX = cn(FIELD, 'border-dashed bg-transparent text-muted-foreground');
const NOTE_BOX = 'flex flex-col items-start gap-2 rounded-md border border-border-emphasis px-2.5 py-2';

const ProbeError = ({ children }: { children: string }) => (
  <p className="text-xs wrap-anywhere text-destructive">{children}</p>
);

const NeedsAuthBlock = ({ error, onGoToOAuth }: { error: string | null; onGoToOAuth: () => void }) => (
  <div className={NOTE_BOX}>
    {error && <ProbeError>{error}</ProbeError>}
    {error && NO_DCR_GUIDANCE_PATTERN.test(error) ? (
      <>
        <Hint>
          Set the OAuth client ID (and client secret / scope if the provider issued them) in the form above, save the
          server, then retry.
        </Hint>
        <Button variant="outline" size="xs" onClick={onGoToOAuth}>
          Go to OAuth fields
        </Button>
      </>
    ) : (
      <Hint>
        This server requires authentication. Save the server, authorize via{' '}
        <code className="rounded-sm bg-code px-1 font-mono whitespace-nowrap">{'/mcp-auth <id>'}</code> in chat, then
        re-edit to select tools.
      </Hint>
    )}
  </div>
);

interface ProbeStateBlockProps {
  probe: ProbeTools;
  onGoToOAuth: () => void;
  label: string;
  placeholder: string;
  selected: string[];
  onChange: (selected: string[]) => void;
}

function ProbeState({ probe, onGoToOAuth, label, placeholder, selected, onChange }: ProbeStateBlockProps) {
  const { state, error, tools } = probe.snapshot;
  switch (state) {
    case 'idle':
      return (
        <button type="button" className={cn(PLACEHOLDER_BOX, 'hover:text-foreground')} onClick={probe.discover}>
          Click to discover tools
        </button>
      );
    case 'probing':
      return (
        <div role="status" className={PLACEHOLDER_BOX}>
          <Spinner size="sm" />
          Discovering tools…
        </div>
      );
    case 'ready':
      return (
        <RichSelect
          mode="multi"
          ariaLabel={label}
          placeholder={placeholder}
          options={buildToolOptions(tools, selected)}
          value={selected}
          onValueChange={onChange}
        />
      );
    case 'needs-auth':
      return <NeedsAuthBlock error={error} onGoToOAuth={onGoToOAuth} />;
    case 'error':
      return (
        <div className={NOTE_BOX}>
          <ProbeError>{error || 'Probe failed.'}</ProbeError>
          <Button variant="outline" size="xs" onClick={probe.retry}>
            Retry
          </Button>
        </div>
      );
  }
}

export function ProbeStateBlock({ probe, ...props }: ProbeStateBlockProps) {
  const block = useRef<HTMLDivElement>(null);
  // The button that starts a probe disappears, so move the focus first, or it would jump to the top of the form.
  const keepingFocus = (start: () => void) => () => {
    if (block.current?.contains(document.activeElement)) block.current.focus();
    start();
  };
  return (
    <div ref={block} tabIndex={-1} className="flex flex-col outline-none">
      <ProbeState
        {...props}
        probe={{ ...probe, discover: keepingFocus(probe.discover), retry: keepingFocus(probe.retry) }}
      />
    </div>
  );
}
