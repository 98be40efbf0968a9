// Shown while the configuration file can't be read. It disappears by itself once the file is repaired.
import { useState } from 'react';
import { APP_NAME } from '@/shared/constants/app';
import { ipc } from '@/ui/foundation/ipc';
import { Button } from '@/ui/foundation/kit/Button';
import { RootNotice, Verbatim } from './RootNotice';

interface InvalidConfigProps {
  reason?: string;
  file?: string;
  onRetry(): void;
}

export function InvalidConfig({ reason, file, onRetry }: InvalidConfigProps) {
  const [cannotOpen, setCannotOpen] = useState(false);
  const open = () =>
    ipc.openConfig().then(
      () => setCannotOpen(false),
      () => setCannotOpen(true),
    );
  return (
    <RootNotice title="The configuration file can't be read" action="Retry" onAction={onRetry} testId="invalid-config">
      {reason && <Verbatim>{reason}</Verbatim>}
      {file && <Verbatim>{file}</Verbatim>}
      <p>
        Fix and save the file, and {APP_NAME} will continue automatically.{' '}
        <Button variant="link" className="h-auto p-0 text-base" onClick={() => void open()}>
          Open the file
        </Button>
      </p>
      {cannotOpen && (
        <p role="alert" className="text-destructive">
          The file could not be opened automatically. Please open it in a text editor.
        </p>
      )}
    </RootNotice>
  );
}
