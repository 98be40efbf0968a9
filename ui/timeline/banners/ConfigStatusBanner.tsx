// A strip above the conversation while the agent's configuration is invalid or not yet known.
import { Button } from '@/ui/foundation/kit/Button';
import { openConfig } from '@/ui/foundation/kit/shellActions';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';

export function ConfigStatusBanner() {
  const { configValid, resolvedCliPath } = useSessionConfigStore((state) => state.configStatus);
  if (configValid && resolvedCliPath !== undefined) return null;
  return (
    <div role="status" className="flex shrink-0 items-center justify-center gap-3 border-b bg-attention/8 px-12 py-1.5">
      <p className="text-attention">
        {configValid ? 'Resolving CLI configuration…' : 'Vexel CLI configuration is invalid or missing.'}
      </p>
      <Button variant="outline" size="xs" onClick={() => void openConfig()}>
        Open Config
      </Button>
    </div>
  );
}
