// Shown while the configuration file can't be read; it goes by itself once the file is mended.
import { APP_NAME } from '@/shared/constants/app';
import { ipc } from '@/ui/foundation/ipc';
import { Button } from '@/ui/foundation/kit/Button';
import { RootNotice, Verbatim } from './RootNotice';

export function InvalidConfig({ reason, onRetry }: { reason?: string; onRetry(): void }) {
  return (
    <RootNotice title="The configuration file can’t be read" action="Retry" onAction={onRetry} testId="invalid-config">
      {reason && <Verbatim>{reason}</Verbatim>}
      <p>
        Correct it and save it: {APP_NAME} then goes on by itself.{' '}
        <Button variant="link" className="h-auto p-0 text-base" onClick={() => void ipc.openConfig().catch(() => {})}>
          Open the file
        </Button>
      </p>
    </RootNotice>
  );
}
