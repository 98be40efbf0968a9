// Offers to import the servers from the old connectors file.
import { useEffect, useId } from 'react';
import { useShallow } from 'zustand/react/shallow';
import type { LegacyMcpConnectorPreview } from '@/shared/mcp/config';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { Badge } from '@/ui/foundation/kit/Badge';
import { Button } from '@/ui/foundation/kit/Button';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { importableLegacyMcp, useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { deriveMutationsDisabled } from './serverList';

function LegacyRow({ id, kind, originalType, unknownFields, env = [], headers = [] }: LegacyMcpConnectorPreview) {
  return (
    <li className="flex flex-wrap items-center gap-x-2 gap-y-0.5 text-xs wrap-anywhere text-muted-foreground">
      <span className="text-sm font-medium text-foreground">{showInvisibleCharacters(id)}</span>
      <Badge variant="secondary">{kind === 'stdio' ? 'Local process' : 'Remote URL'}</Badge>
      <span>from {originalType}</span>
      {unknownFields.length > 0 && <span className="text-attention">unknown fields: {unknownFields.join(', ')}</span>}
      {[...env, ...headers].some(({ hasStoredValue }) => hasStoredValue) && (
        <span className="text-foreground">secrets present (values not copied)</span>
      )}
    </li>
  );
}

export function LegacyBanner() {
  const titleId = useId();
  const preview = useHarnessMcpStore(useShallow(importableLegacyMcp));
  const dismissed = useHarnessMcpStore((state) => state.legacyMcpDismissed);
  const disabled = useHarnessMcpStore(deriveMutationsDisabled);
  const { detectLegacyMcp, confirmLegacyImport, dismissLegacyPreview } = useHarnessMcpStore.getState();
  const isEmpty = useHarnessMcpStore((state) => state.legacyMcpPreview.length === 0);

  useEffect(() => {
    if (isEmpty && !dismissed) void detectLegacyMcp();
  }, [isEmpty, dismissed, detectLegacyMcp]);

  if (preview.length === 0) return null;
  return (
    <SettingsCard aria-labelledby={titleId} className="flex flex-col gap-3 border-accent/40">
      <h3 id={titleId} className="font-semibold">
        Legacy MCP connectors detected ({preview.length})
      </h3>
      <ul className="flex flex-col gap-1.5">
        {preview.map((entry) => (
          <LegacyRow key={entry.id} {...entry} />
        ))}
      </ul>
      <div className="flex gap-2">
        <Button size="sm" disabled={disabled} onClick={() => void confirmLegacyImport()}>
          Confirm Import
        </Button>
        <Button size="sm" variant="outline" onClick={dismissLegacyPreview}>
          Dismiss
        </Button>
      </div>
    </SettingsCard>
  );
}
