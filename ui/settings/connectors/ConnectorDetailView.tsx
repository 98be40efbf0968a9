// The details of a connector: its purpose, its status, and a button for the next step.
import { CircleAlert, CircleCheck, CircleDashed, KeyRound } from 'lucide-react';
import { useState } from 'react';
import type { ConnectorCatalogView } from '@/shared/mcp/connectors';
import { counted } from '@/shared/utils/plural';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { Badge } from '@/ui/foundation/kit/Badge';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { ConfirmDialog } from '@/ui/foundation/kit/ConfirmDialog';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { useConnectorStore } from '@/ui/foundation/stores/connectorStore';
import { useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import type { ServerStatusResult } from '../mcp/probes/useServerStatus';
import { type ConnectorPhase, type ConnectorStatusInfo, deriveConnectorStatus } from './connectorStatus';
import { ConnectorTile } from './ConnectorTile';
import { Notice } from './Notice';
import { useConnectorServer } from './useConnectorServer';

/**
 * The keys are the names that a status carries in `icon`. The lucide icons are hidden from screen
 * readers, because the status label stands beside them in the badge.
 */
const ICONS = {
  spinner: <Spinner size="sm" />,
  alert: <CircleAlert aria-hidden className="size-3" />,
  key: <KeyRound aria-hidden className="size-3" />,
  check: <CircleCheck aria-hidden className="size-3" />,
  dashed: <CircleDashed aria-hidden className="size-3" />,
};

/**
 * In these phases both buttons of the details view are shown as busy, so that no second action is
 * started while one is under way.
 */
const BUSY_PHASES: readonly ConnectorPhase[] = [
  'adding',
  'restarting',
  'connecting',
  'authenticating',
  'disconnecting',
];

const SHOWN_TOOLS = 8;

function ToolList({ tools }: { tools: readonly { name: string }[] }) {
  // Negative or zero when the tools fit. With 11 tools, 8 badges and "+3 more" appear; with 5, the
  // value is -3 and no remainder is shown.
  const others = tools.length - SHOWN_TOOLS;
  return (
    <SettingsCard className="flex flex-col gap-2.5">
      <h4 className="text-xs font-medium text-muted-foreground">{counted(tools.length, 'tool')} available</h4>
      <ul className="flex flex-wrap gap-1.5">
        {tools.slice(0, SHOWN_TOOLS).map(({ name }) => (
          <li key={name} className="flex max-w-full">
            <Badge variant="secondary" title={name} className="min-w-0 shrink font-mono">
              <span className="truncate">{name}</span>
            </Badge>
          </li>
        ))}
        {others > 0 && <li className="flex items-center px-1 text-xs text-muted-foreground">+{others} more</li>}
      </ul>
    </SettingsCard>
  );
}

/**
 * Shows the tools of a connected server, or else the status's detail text. A connected server with
 * an empty tool list falls through to the text, and a status without detail shows nothing.
 */
function ConnectorStatusCard({ status, server }: { status: ConnectorStatusInfo; server: ServerStatusResult }) {
  if (status.phase === 'connected' && server.tools?.length) return <ToolList tools={server.tools} />;
  const isFailure = status.variant === 'destructive';
  return (
    status.detail && (
      <div
        className={cn(
          // The text may be the end of a command's output. Show its last line first, because that one says the most.
          'flex max-h-48 flex-col-reverse overflow-y-auto wrap-anywhere whitespace-pre-wrap',
          isFailure ? 'text-destructive' : 'text-muted-foreground',
        )}
      >
        <p>{status.detail}</p>
      </div>
    )
  );
}

function ForgetFailure({ id }: { id: string }) {
  // The store keeps sign-out problems by connector id. An entry exists while one is unresolved,
  // and it holds both the error and whether a retry is running, so this component needs no state
  // of its own.
  const state = useConnectorStore(({ forgetStates }) => forgetStates[id]);
  if (!state) return null;
  return (
    <Notice
      variant="destructive"
      headline="Sign-out failed."
      button={
        <Button
          size="sm"
          variant="outline"
          busy={state.retrying}
          onClick={() => void useConnectorStore.getState().retryConnectorForget(id)}
        >
          {state.retrying ? 'Retrying…' : 'Retry sign-out'}
        </Button>
      }
    >
      {state.error ?? 'The connector may still be signed in. Retry signing out.'}
    </Notice>
  );
}

/** Does what the status's button offers. */
function runNextStep({ phase }: ConnectorStatusInfo, { id }: ConnectorCatalogView, server: ServerStatusResult): void {
  // This runs from a click and not during rendering, so it reads the actions through getState
  // instead of calling the store as a hook.
  const { connectConnector, retryConnectorAuth } = useConnectorStore.getState();
  // A disconnected connector is added, and a missing or failed sign-in is started again. The
  // remaining phases send a new probe. For 'connected', `skipAuth` is true, so that a mere refresh
  // can't open a sign-in; for the others it is undefined, which permits one.
  if (phase === 'disconnected') void connectConnector(id);
  else if (phase === 'auth-required' || phase === 'auth-failed') void retryConnectorAuth(id);
  else server.trigger({ skipAuth: phase === 'connected' || undefined });
}

interface ConnectorDetailViewProps {
  entry: ConnectorCatalogView;
  /** Whether the configuration file has an error, so that it can't be changed. */
  configError: boolean;
}

/**
 * Gathers the probe result, the sign-in state, the agent's restart state and a running removal,
 * and lets deriveConnectorStatus reduce them to one status. The badge, the next-step button and
 * the detail text all follow from that status, so they can't contradict one another.
 */
export function ConnectorDetailView({ entry, configError }: ConnectorDetailViewProps) {
  const { id, name, tagline, description, setupNote } = entry;
  const [isConfirming, setIsConfirming] = useState(false);
  // What remains in `signIn` is passed on to deriveConnectorStatus. Its `connected` flag also
  // decides whether "Disconnect" is offered, independently of the phase: a connector whose sign-in
  // failed can still be removed.
  const { server, ...signIn } = useConnectorServer(entry);
  const harness = useHarnessMcpStore();
  // The store holds the id of the connector being removed, so this is true in that connector's
  // details and false in the others.
  const disconnecting = useConnectorStore((state) => state.disconnecting === id);
  // The store has room for one failure, tagged with its connector. Comparing the ids keeps the
  // failure of one connector out of the details of another.
  const failure = useConnectorStore((state) => (state.failure?.connectorId === id ? state.failure.error : undefined));
  const status = deriveConnectorStatus({ entry, ...signIn, server, harness, disconnecting });
  const busy = BUSY_PHASES.includes(status.phase);

  function disconnect(): void {
    // The dialog closes before the removal has finished. Progress then shows through the
    // 'disconnecting' phase, and a failure through `failure`.
    setIsConfirming(false);
    // A probe that is still waiting would start the server again after its removal.
    server.cancel();
    // The promise can be dropped because the outcome comes back through the store: an unsuccessful
    // removal sets the `failure` read above.
    void useConnectorStore.getState().disconnectConnector(entry);
  }

  // Two parts depend on combinations. The row of buttons hides itself when it is empty, so it
  // leaves no gap. The status card is left out while a failure is shown for a disconnected
  // connector; in other phases both can appear, for example a failed removal above the tools of a
  // server that is still connected. An error in the configuration file disables both buttons, even
  // when the first one would just refresh.
  return (
    <div className="flex flex-col gap-4">
      <div className="flex flex-wrap items-start gap-x-4 gap-y-3">
        <div className="flex min-w-0 flex-1 basis-72 items-center gap-3">
          <ConnectorTile entry={entry} className="size-11 rounded-lg" />
          <div className="flex min-w-0 flex-col gap-0.5">
            <div className="flex items-center gap-2">
              <h3 title={name} className="truncate text-lg font-semibold">
                {name}
              </h3>
              <Badge role="status" variant={status.variant}>
                {ICONS[status.icon]}
                {status.label}
              </Badge>
            </div>
            <p className="text-muted-foreground">{tagline}</p>
          </div>
        </div>
        <div className="flex gap-2 empty:hidden">
          {status.cta && (
            <Button
              variant={status.phase === 'connected' ? 'outline' : 'default'}
              busy={busy}
              disabled={configError}
              onClick={() => runNextStep(status, entry, server)}
            >
              {status.cta}
            </Button>
          )}
          {signIn.connected && (
            <Button
              variant="outline"
              busy={busy}
              disabled={configError}
              onClick={() => setIsConfirming(true)}
              className="text-destructive"
            >
              Disconnect
            </Button>
          )}
        </div>
      </div>
      <p className="text-base text-pretty">{description}</p>
      {setupNote && (
        <p className="rounded-md bg-hover px-3 py-2 text-muted-foreground">
          <strong className="font-semibold">Setup note:</strong> {setupNote}
        </p>
      )}
      {failure && (
        <Alert variant="destructive">
          <CircleAlert aria-hidden />
          <AlertDescription className="max-h-48 overflow-y-auto whitespace-pre-wrap">{failure}</AlertDescription>
        </Alert>
      )}
      {!(failure && status.phase === 'disconnected') && <ConnectorStatusCard status={status} server={server} />}
      {/* Once the user has signed in again, a failed sign-out no longer matters: the next sign-out also deletes what
          that one left behind. */}
      {status.phase !== 'connected' && <ForgetFailure id={id} />}
      <ConfirmDialog
        open={isConfirming}
        title="Disconnect connector"
        description={
          <>
            Disconnecting will remove <strong className="font-semibold text-foreground">{name}</strong> from your
            harness config and restart the agent.
          </>
        }
        confirmLabel="Disconnect"
        confirmVariant="destructive"
        onConfirm={disconnect}
        onCancel={() => setIsConfirming(false)}
      />
    </div>
  );
}
