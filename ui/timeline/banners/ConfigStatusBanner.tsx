// A strip above the conversation for as long as the agent's configuration is invalid, or not yet known.
import { Button } from '@/ui/foundation/kit/Button';
import { ipc } from '@/ui/foundation/ipc';
import { type ConfigStatus, useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';

// The strip stays, and with it the button for another try.
const openConfig = () => void ipc.openConfig().catch(() => {});

export const ConfigStatusStrip = ({ configValid, resolvedCliPath }: ConfigStatus) =>
  (!configValid || resolvedCliPath === undefined) && (
    <div role="status" className="flex shrink-0 items-center justify-center gap-3 border-b bg-attention/8 px-12 py-1.5">
      <p className="text-attention">
        {configValid ? 'Resolving CLI configuration…' : 'Vexel CLI configuration is invalid or missing.'}
      </p>
      <Button variant="outline" size="xs" onClick={openConfig}>
        Open Config
      </Button>
    </div>
  );

export function ConfigStatusBanner() {
  const status = useSessionConfigStore((state) => state.configStatus);
  return <ConfigStatusStrip {...status} />;
}
