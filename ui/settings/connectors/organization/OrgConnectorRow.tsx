// One of the organization's connectors, with its status for this user and a button for the next step.
import { Globe } from 'lucide-react';
import { useState } from 'react';
import type { OrgConnectorSummary } from '@/shared/mcp/connectors';
import { Badge } from '@/ui/foundation/kit/Badge';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { Tile } from '../ConnectorTile';
import { markOrgConnectorIconFailed, orgConnectorIconUrl, shouldShowConnectorIcon } from './icons';
import {
  connectLabel,
  disconnectLabel,
  type OrgConnectorActionKind,
  orgConnectorIsWarning,
  orgConnectorRowView,
  orgConnectorStatus,
  orgConnectorStatusTooltip,
} from './orgConnectorView';

function OrgConnectorTile({ letter, serverUri }: { letter: string; serverUri: string }) {
  const [brokenIconUrl, setBrokenIconUrl] = useState<string>();
  const iconUrl = orgConnectorIconUrl(serverUri);

  function giveUp(url: string): void {
    markOrgConnectorIconFailed(url);
    setBrokenIconUrl(url);
  }

  return (
    <Tile className="relative overflow-clip bg-selected text-muted-foreground">
      {letter}
      {shouldShowConnectorIcon(iconUrl, brokenIconUrl) && (
        <img
          src={iconUrl}
          alt=""
          draggable={false}
          onError={() => giveUp(iconUrl)}
          // Many icons are dark and transparent, so their background is light in both themes.
          className="absolute inset-0 light size-full rounded-md bg-surface object-contain p-1 inset-ring inset-ring-foreground/10"
        />
      )}
    </Tile>
  );
}

interface OrgConnectorRowProps {
  connector: OrgConnectorSummary;
  pending: OrgConnectorActionKind | undefined;
  /** The next click disconnects the connector. */
  confirming: boolean;
  /** The list is being loaded. */
  refreshing: boolean;
  onConnect: (id: string) => void;
  onDisconnectClick: (id: string) => void;
  onRetry: () => void;
}

function OrgConnectorButton(props: OrgConnectorRowProps) {
  const { connector, pending, confirming, refreshing, onConnect, onDisconnectClick, onRetry } = props;
  const { id, callerState } = connector;
  const { action } = orgConnectorStatus(callerState);
  const busy = pending !== undefined;
  if (action === 'retry') {
    return (
      <Button size="sm" variant="outline" busy={busy || refreshing} onClick={onRetry}>
        Retry
      </Button>
    );
  }
  if (action === 'disconnect') {
    return (
      <Button
        size="sm"
        variant="outline"
        busy={busy}
        className={cn(
          'text-destructive',
          confirming && 'border-destructive/40 bg-destructive/10 hover:bg-destructive/15',
        )}
        // A double click must not count as a click and its confirmation.
        {...oncePerGesture(() => onDisconnectClick(id))}
      >
        {disconnectLabel(pending, confirming)}
      </Button>
    );
  }
  return (
    <Button size="sm" busy={busy} onClick={() => onConnect(id)}>
      {connectLabel(action, pending)}
    </Button>
  );
}

export function OrgConnectorRow(props: OrgConnectorRowProps) {
  const { connector } = props;
  const { name, tagline, tile } = orgConnectorRowView(connector);
  const status = orgConnectorStatus(connector.callerState);
  return (
    <li
      className={cn(
        'flex flex-wrap items-center gap-x-3 gap-y-2 rounded-lg border bg-surface p-3',
        orgConnectorIsWarning(status) && 'border-attention/30',
      )}
    >
      <OrgConnectorTile letter={tile} serverUri={connector.serverUri} />
      <div className="flex min-w-0 flex-1 basis-40 flex-col gap-0.5">
        <div className="flex items-center gap-2">
          <span title={name} className="truncate font-semibold">
            {name}
          </span>
          <Badge variant="outline">
            <Globe aria-hidden className="size-3" />
            Org
          </Badge>
        </div>
        <span title={tagline} className="truncate text-xs text-muted-foreground">
          {tagline}
        </span>
      </div>
      <div className="ml-auto flex items-center gap-3 [&>button]:min-w-24">
        <Tooltip content={orgConnectorStatusTooltip(status)}>
          <Badge variant={status.tone}>
            <span aria-hidden className="size-1.5 rounded-full bg-current" />
            {status.label}
          </Badge>
        </Tooltip>
        <OrgConnectorButton {...props} />
      </div>
    </li>
  );
}
