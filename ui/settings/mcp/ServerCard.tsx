// A server in the list: its description, whether the agent can reach it, and its actions.
import { EllipsisVertical, Pencil, Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import { create } from 'zustand';
import type { HarnessMcpServerView } from '@/shared/mcp/config';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { Badge } from '@/ui/foundation/kit/Badge';
import { Button, type ButtonVariant } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { useMenuChoice } from '@/ui/foundation/kit/useMenuChoice';
import { useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { ServerStatusDot } from './probes/ServerStatusDot';
import { failureReason, statusPresentation, toolCountLabel } from './probes/statusPresentation';
import { type ServerStatusResult, useServerStatus } from './probes/useServerStatus';
import { openEditForm } from './sectionStore';
import { deriveMutationsDisabled, describeServer, directToolsLabel, kindBadge, lifecycleLabel } from './serverList';
import type { SaveActions } from './useSaveActions';

interface StatusAction {
  caption: string;
  variant: ButtonVariant;
  run(): void;
}

interface SignInResult extends ServerStatusResult {
  signIn(): void;
}

/**
 * Which servers have to be probed because a sign-in has ended. A card can't remember this, because the settings may be
 * closed and opened again during the sign-in.
 */
const useProbesAfterSignIn = create<{ due: ReadonlyMap<string, boolean> }>()(() => ({ due: new Map() }));

const setProbeDue = (serverId: string, isDue: boolean) =>
  useProbesAfterSignIn.setState(({ due }) => ({ due: new Map(due).set(serverId, isDue) }));

/**
 * The browser takes a while to open. Until the sign-in is over, the card shows that something is happening, so that the
 * user doesn't sign in twice.
 */
function useSignIn(serverId: string) {
  const [awaited, setAwaited] = useState<object>();

  function signIn(): void {
    const mine = {};
    function finish(): void {
      setAwaited((now) => (now === mine ? undefined : now));
      setProbeDue(serverId, true);
    }
    setAwaited(mine);
    // Finish in the same way after a failure, because the probe shows the result of the sign-in.
    void useHarnessMcpStore.getState().runAction({ action: 'authenticate', serverId }).then(finish, finish);
  }

  return { awaited, signIn, stopWaiting: () => setAwaited(undefined) };
}

function statusAction(result: SignInResult): StatusAction {
  const { status, trigger, cancel, signIn } = result;
  const refresh = () => trigger({ skipAuth: true });
  if (status === 'probing') return { caption: 'Cancel', variant: 'ghost', run: cancel };
  if (status === 'needs-auth') return { caption: 'Sign in', variant: 'default', run: signIn };
  const caption = statusPresentation(result).cta;
  if (status === 'ok') return { caption, variant: 'outline', run: refresh };
  return { caption, variant: 'secondary', run: () => trigger() };
}

function ServerStatusIcon({ serverId, result }: { serverId: string; result: SignInResult }) {
  const { label, detail } = statusPresentation(result);
  const { caption, variant, run } = statusAction(result);
  return (
    <div className="mt-auto flex items-center justify-between gap-2 pt-2">
      <Tooltip content={detail}>
        <span role="img" aria-label={`${label}. ${detail}`} className="flex min-w-0 items-center gap-2 text-xs">
          {/* The dot's own tooltip is disabled, because the whole chip has one. */}
          <span aria-hidden className="pointer-events-none flex">
            <ServerStatusDot serverId={serverId} status={result.status} />
          </span>
          <span className="truncate font-medium">{label}</span>
        </span>
      </Tooltip>
      {/* One button for all actions keeps the focus. A double click must not cancel what it started. */}
      <Button variant={variant} size="xs" aria-label={`${caption} ${serverId}`} {...oncePerGesture(run)}>
        {caption}
      </Button>
    </div>
  );
}

function ServerMenu({ server, onRemove }: { server: HarnessMcpServerView; onRemove: () => void }) {
  const disabled = useHarnessMcpStore(deriveMutationsDisabled);
  const { button, choose, onCloseAutoFocus } = useMenuChoice();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild disabled={disabled}>
        <IconButton
          ref={button}
          label={`Actions for ${server.id}`}
          icon={<EllipsisVertical />}
          size="sm"
          withTooltip={false}
          className="-mr-1 ml-auto"
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" onCloseAutoFocus={onCloseAutoFocus}>
        {server.kind !== 'unsupported' && (
          <DropdownMenuItem disabled={disabled} onSelect={choose(() => openEditForm(server))}>
            <Pencil />
            Edit
          </DropdownMenuItem>
        )}
        <DropdownMenuItem disabled={disabled} onSelect={choose(onRemove)}>
          <Trash2 />
          Remove
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

const Setting = ({ name, value }: { name: string; value: string | undefined }) =>
  value && (
    <span className="truncate">
      {name}: <strong className="font-semibold">{value}</strong>
    </span>
  );

interface ServerCardProps {
  server: HarnessMcpServerView;
  actions: Pick<SaveActions, 'autoConnect' | 'acknowledgeAutoConnect'>;
  onRemove: () => void;
}

export function ServerCard({ server, actions: { autoConnect, acknowledgeAutoConnect }, onRemove }: ServerCardProps) {
  const titleId = useId();
  const name = showInvisibleCharacters(server.id);
  const isStaged = useHarnessMcpStore((state) => state.pendingChanges.some(({ id }) => id === server.id));
  const target = autoConnect?.id === server.id ? autoConnect : undefined;
  const { awaited, signIn, stopWaiting } = useSignIn(server.id);
  const isProbeDue = useProbesAfterSignIn(({ due }) => due.get(server.id));
  const known = useServerStatus(server, {
    autoProbe: server.kind !== 'unsupported' && !isStaged && target?.due !== false,
    autoProbeSkipAuth: !target,
    outdated: target?.due || isProbeDue,
    onAutoProbeStarted() {
      if (target) acknowledgeAutoConnect();
      if (isProbeDue) setProbeDue(server.id, false);
    },
  });
  // A sign-in that was abandoned in the browser may never be answered. "Cancel" then brings the button back.
  const result: SignInResult = { ...known, signIn, ...(awaited && { status: 'probing', cancel: stopWaiting }) };
  const [tools, kind, reason] = [toolCountLabel(result), kindBadge(server), failureReason(result)];
  const [description, lifecycle, directTools] = [
    showInvisibleCharacters(describeServer(server)),
    lifecycleLabel(server),
    directToolsLabel(server),
  ];

  return (
    <SettingsCard aria-labelledby={titleId} className="flex min-w-0 flex-col gap-1 p-3">
      <div className="flex items-center gap-2">
        <h3 id={titleId} title={name} className="truncate font-semibold">
          {name}
        </h3>
        {tools && <span className="shrink-0 text-xs text-muted-foreground">{tools}</span>}
        {kind && <Badge variant="secondary">{kind}</Badge>}
        <ServerMenu server={server} onRemove={onRemove} />
      </div>
      <p title={description} className="truncate font-mono text-xs text-muted-foreground">
        {description}
      </p>
      {(lifecycle || directTools) && (
        <p className="flex flex-wrap gap-x-3 text-xs text-muted-foreground">
          <Setting name="lifecycle" value={lifecycle} />
          <Setting name="directTools" value={directTools} />
        </p>
      )}
      {reason && (
        <p
          className={cn(
            'line-clamp-3 text-xs wrap-anywhere',
            result.status === 'needs-auth' ? 'text-muted-foreground' : 'text-destructive',
          )}
        >
          {reason}
        </p>
      )}
      <ServerStatusIcon serverId={server.id} result={result} />
    </SettingsCard>
  );
}
