// The "Connectors" section: services to connect with one click, as a list, or one service with its details.
import { useQuery } from '@tanstack/react-query';
import { ArrowLeft } from 'lucide-react';
import { useEffect } from 'react';
import { CONNECTOR_REGISTRY_NAME } from '@/shared/constants/build';
import type { ConnectorCatalogView } from '@/shared/mcp/connectors';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { Button } from '@/ui/foundation/kit/Button';
import { DialogDescription, DialogTitle } from '@/ui/foundation/kit/Dialog';
import { ipc } from '@/ui/foundation/ipc';
import { useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { useSettingsStore } from '@/ui/foundation/stores/settingsStore';
import { Hint, type SectionHeaderProps, SettingsSectionHeader } from '../layout';
import { ConfigError } from '../mcp/ConfigError';
import { ProbeCoordinatorProvider } from '../mcp/probes/ProbeCoordinator';
import { ConnectorDetailView } from './ConnectorDetailView';
import { ConnectorsGrid } from './ConnectorsGrid';
import { OrgConnectorsSection } from './organization/OrgConnectorsSection';

/**
 * Read once when the module loads, so that the header and the list can use the action without
 * subscribing to the store.
 */
const { selectConnector } = useSettingsStore.getState();

export function ConnectorsSectionHeader({ onClose }: SectionHeaderProps) {
  // The header and the content are separate components that both follow the selected id in the
  // store. Selecting a boolean here avoids a render when one connector replaces another.
  const isSelected = useSettingsStore((state) => state.selectedConnectorId !== null);
  return (
    <SettingsSectionHeader onClose={onClose}>
      {isSelected ? (
        <>
          <DialogTitle className="sr-only">Connector details</DialogTitle>
          {/* Takes the focus, because the card that had it is gone. */}
          <Button
            autoFocus
            variant="ghost"
            size="sm"
            className="-mt-1 -ml-2.5 self-start"
            onClick={() => selectConnector(null)}
          >
            <ArrowLeft aria-hidden />
            Back to connectors
          </Button>
        </>
      ) : (
        <>
          <DialogTitle>Connectors</DialogTitle>
          <DialogDescription>
            From your organization&apos;s {CONNECTOR_REGISTRY_NAME} in the Norvex console, plus curated local
            connectors.
          </DialogDescription>
        </>
      )}
    </SettingsSectionHeader>
  );
}

const LocalConnectors = ({ catalog }: { catalog: readonly ConnectorCatalogView[] }) => (
  <section aria-labelledby="local-connectors" className="flex flex-col gap-3">
    <div className="flex flex-col gap-0.5">
      <h3 id="local-connectors" className="font-semibold">
        Curated Local Connectors
      </h3>
      <Hint>
        Curated connectors you configure on this device. Local connectors are personal — developer tools whose
        configuration lives in your local MCP settings, and they coexist with the connectors in your organization&apos;s{' '}
        {CONNECTOR_REGISTRY_NAME}.
      </Hint>
    </div>
    <ConnectorsGrid catalog={catalog} onOpen={selectConnector} />
  </section>
);

/**
 * The retry button belongs to the caller's query; this component keeps no state about the load.
 */
const CatalogError = ({ onRetry }: { onRetry: () => void }) => (
  <Alert variant="destructive">
    <AlertDescription className="font-semibold">Catalog error</AlertDescription>
    <AlertDescription>
      Failed to load connector catalog.
      <Button variant="link" size="xs" onClick={onRetry}>
        Retry
      </Button>
    </AlertDescription>
  </Alert>
);

/**
 * Shows either the list or one connector, depending on the store's selected id and the loaded
 * catalog. The configuration comes from the harness store and the catalog from a query, so each
 * can arrive or fail without the other.
 */
function ConnectorsSettingsContent() {
  const view = useHarnessMcpStore((state) => state.view);
  const selectedId = useSettingsStore((state) => state.selectedConnectorId);
  // Until the first load succeeds, the catalog is an empty array and the page can already be
  // drawn. `isFetching` is needed beside `isError` so that the error message disappears while a
  // retry is running.
  const {
    data: catalog = [],
    isError,
    isFetching,
    refetch,
  } = useQuery({ queryKey: ['connectorCatalog'], queryFn: () => ipc.getConnectorCatalog() });
  // Undefined while the catalog is loading or when the id isn't in it; the list is shown in both
  // cases.
  const selected = catalog.find(({ id }) => id === selectedId);

  // `void` makes the effect return undefined. React would otherwise receive the promise as if it
  // were a cleanup function.
  useEffect(() => void useHarnessMcpStore.getState().loadConfig(), []);

  // When the user returns to the list, focus the card that they came from.
  useEffect(() => {
    if (selectedId === null) return;
    // The work is done in the cleanup, which still knows the previous id. When the selection goes
    // from 'apps' to null, it runs after the list has been put in the page, so the card for 'apps'
    // can be found. If another connector was selected directly, there is no card and nothing
    // happens.
    return () => {
      // If the user has chosen another section, leave the focus there.
      if (document.activeElement?.closest('nav')) return;
      // Escaping keeps an id with quotes or other special characters from breaking the selector.
      document.querySelector<HTMLElement>(`[data-connector="${CSS.escape(selectedId)}"]`)?.focus();
    };
  }, [selectedId]);

  // The `key` creates a new details view for each connector, so an open confirmation dialog isn't
  // carried over to the next one.
  return (
    <>
      {view && <ConfigError filePath={view.filePath} configError={view.error} />}
      {isError && !isFetching && <CatalogError onRetry={() => void refetch()} />}
      {selected ? (
        <ConnectorDetailView key={selected.id} entry={selected} configError={!!view?.error} />
      ) : (
        <>
          <OrgConnectorsSection />
          <LocalConnectors catalog={catalog} />
        </>
      )}
    </>
  );
}

/**
 * The provider surrounds the list and the details alike and stays mounted when the user moves
 * between them, so the probes requested by either go through the same coordinator.
 */
export const ConnectorsSectionPanel = () => (
  <ProbeCoordinatorProvider>
    <ConnectorsSettingsContent />
  </ProbeCoordinatorProvider>
);
