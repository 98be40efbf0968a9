// The connectors in the catalog, each as a card that opens its details.
import { Laptop } from 'lucide-react';
import { useMemo } from 'react';
import type { ConnectorCatalogView } from '@/shared/mcp/connectors';
import { Badge } from '@/ui/foundation/kit/Badge';
import { ServerStatusDot } from '../mcp/probes/ServerStatusDot';
import { connectorDotStatus } from './connectorStatus';
import { ConnectorTile } from './ConnectorTile';
import { useConnectorServer } from './useConnectorServer';

interface ConnectorCardProps {
  entry: ConnectorCatalogView;
  onOpen: (id: string) => void;
}

/**
 * A component of its own because it calls a hook for its connector, and hooks can't be called
 * inside the `map` of the grid.
 */
function ConnectorCard({ entry, onOpen }: ConnectorCardProps) {
  const { serverId, server, ...signIn } = useConnectorServer(entry);
  // The `data-connector` attribute is how ConnectorsSection finds this card again to give it back
  // the focus, so the two must change together.
  return (
    <button
      type="button"
      data-connector={entry.id}
      onClick={() => onOpen(entry.id)}
      className="flex w-full items-center gap-3 rounded-lg border bg-surface p-3 text-left transition-colors hover:border-border-emphasis"
    >
      <ConnectorTile entry={entry} />
      <span className="flex min-w-0 flex-1 flex-col gap-0.5">
        <span className="flex items-center gap-2">
          <span className="truncate font-semibold">{entry.name}</span>
          <Badge variant="outline">
            <Laptop aria-hidden className="size-3" />
            Local
          </Badge>
          <span className="ml-auto flex p-1">
            <ServerStatusDot serverId={serverId} {...connectorDotStatus({ entry, ...signIn }, server.status)} />
          </span>
        </span>
        <span className="truncate text-xs text-muted-foreground">{entry.tagline}</span>
      </span>
    </button>
  );
}

/**
 * Compares without regard to case; otherwise "Zed" would come before "apps", since capitals sort
 * first. For "apps" and "NOTES" the result is 0 - 1 = -1, so "apps" leads. Names that differ just
 * in case give 0 and keep their catalog order, because the sort is stable.
 */
function byName(a: ConnectorCatalogView, b: ConnectorCatalogView): number {
  const [left, right] = [a.name.toLowerCase(), b.name.toLowerCase()];
  return Number(left > right) - Number(left < right);
}

interface ConnectorsGridProps {
  catalog: readonly ConnectorCatalogView[];
  onOpen: (id: string) => void;
}

export function ConnectorsGrid({ catalog, onOpen }: ConnectorsGridProps) {
  // `toSorted` returns a copy. The catalog comes from the query cache and must not be reordered in
  // place.
  const sorted = useMemo(() => catalog.toSorted(byName), [catalog]);
  return (
    <ul className="grid gap-3 @xl:grid-cols-2">
      {sorted.map((entry) => (
        <li key={entry.id} className="min-w-0">
          <ConnectorCard entry={entry} onOpen={onOpen} />
        </li>
      ))}
    </ul>
  );
}
