// The connectors that the user's organization shares, above those that come with the application. Nothing is shown if
// the user has no account, or if the organization has no connectors.
import { RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { CONNECTOR_REGISTRY_NAME, CONNECTOR_REGISTRY_URL } from '@/shared/constants/build';
import { Button } from '@/ui/foundation/kit/Button';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { SettlingButtons } from '@/ui/foundation/kit/SettlingButtons';
import { openInBrowser } from '@/ui/foundation/kit/shellActions';
import { fullTimestamp } from '@/ui/foundation/kit/time';
import { useAccountIdentity, useOrganization } from '../../account/useAccount';
import { useAuthStatus } from '../../account/useAuthStatus';
import { Hint } from '../../layout';
import { Notice } from '../Notice';
import { OrgConnectorRow } from './OrgConnectorRow';
import { orgConnectorReadErrorView } from './orgConnectorView';
import { useOrgConnectorActions } from './useOrgConnectorActions';
import { useOrgConnectors } from './useOrgConnectors';

function OrgConnectorsSectionBody({ membership }: { membership: string }) {
  const { connectors, activationError, error, readAt, refreshing, reload } = useOrgConnectors(membership);
  const actions = useOrgConnectorActions();
  const { dismissError } = actions;
  // Dismiss the error when the user leaves, because they have read it. An error that occurs later waits for them.
  useEffect(() => dismissError, [dismissError]);

  // If the rows have been loaded again since the first click, the user has to confirm again.
  const [confirming, setConfirming] = useState<{ id: string; readAt: number }>();
  const confirmingId = confirming?.readAt === readAt ? confirming.id : undefined;
  if (connectors.length === 0) return null;

  function connect(id: string): void {
    setConfirming(undefined);
    void actions.connect(id);
  }

  function disconnect(id: string): void {
    const isConfirmed = id === confirmingId;
    setConfirming(isConfirmed ? undefined : { id, readAt });
    if (isConfirmed) void actions.disconnect(id);
  }

  const readError = error && orgConnectorReadErrorView(error.kind, error.message);
  return (
    <section aria-labelledby="org-connectors" className="mb-3 flex flex-col gap-3">
      <div className="flex flex-col gap-0.5">
        <div className="flex items-center gap-2">
          <h3 id="org-connectors" className="font-semibold">
            Connectors in Your Organization
          </h3>
          <span className="text-xs text-muted-foreground">{connectors.length}</span>
          <IconButton
            size="sm"
            label="Refresh connectors"
            icon={<RefreshCw aria-hidden className="size-3.5" />}
            disabled={refreshing}
            onClick={reload}
            className="-my-0.5 ml-auto"
          />
        </div>
        <Hint>
          These are the connectors that your organization has registered in its {CONNECTOR_REGISTRY_NAME} in the Norvex
          console. The {CONNECTOR_REGISTRY_NAME} authenticates to each server on your behalf — credentials are never
          displayed in Tavrin.{' '}
          <button
            type="button"
            onClick={() => void openInBrowser(CONNECTOR_REGISTRY_URL)}
            className="text-accent underline-offset-3 hover:underline"
          >
            Open {CONNECTOR_REGISTRY_NAME}
          </button>
        </Hint>
        <Hint>
          Status last checked <time dateTime={new Date(readAt).toISOString()}>{fullTimestamp(readAt)}</time>.
        </Hint>
      </div>
      {actions.error && (
        <Notice
          variant="destructive"
          headline={actions.error.kind === 'disconnect' ? "Couldn't disconnect." : "Couldn't connect."}
          button={
            <Button variant="link" size="xs" className="-mr-2" onClick={dismissError}>
              Dismiss
            </Button>
          }
        >
          {actions.error.message}
        </Notice>
      )}
      {activationError && (
        <Notice variant="warning" headline="Couldn't activate your organization's connectors.">
          {activationError.message}
        </Notice>
      )}
      {readError && (
        <Notice variant="destructive" headline={readError.headline}>
          {readError.detail} — showing the last loaded connectors.
        </Notice>
      )}
      {/* The list arrives late, where the user may be about to click a local connector. */}
      <SettlingButtons>
        <ul className="flex flex-col gap-3">
          {connectors.map((connector) => (
            <OrgConnectorRow
              key={connector.id}
              connector={connector}
              pending={actions.pending.get(connector.id)}
              confirming={connector.id === confirmingId}
              refreshing={refreshing}
              onConnect={connect}
              onDisconnectClick={disconnect}
              onRetry={reload}
            />
          ))}
        </ul>
      </SettlingButtons>
      <Hint>Missing a connector? Ask your admin to register it in the {CONNECTOR_REGISTRY_NAME}.</Hint>
    </section>
  );
}

export function OrgConnectorsSection() {
  const { status } = useAuthStatus();
  const { identity } = useAccountIdentity(status);
  const { organization, resolved } = useOrganization(status);
  if (!identity?.email || !resolved) return null;
  const membership = `${identity.id} ${organization?.id}`;
  return <OrgConnectorsSectionBody key={membership} membership={membership} />;
}
