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
    <RootNotice title="The configuration file can’t be read" action="Retry" onAction={onRetry} testId="invalid-config">
      {reason && <Verbatim>{reason}</Verbatim>}
      {file && <Verbatim>{file}</Verbatim>}
      <p>
        Correct it and save it: {APP_NAME} then goes on by itself.{' '}
        <Button variant="link" className="h-auto p-0 text-base" onClick={() => void open()}>
          Open the file
        </Button>
      </p>
      {cannotOpen && (
        <p role="alert" className="text-destructive">
          No program on this computer opened the file. Open it in a text editor.
        </p>
      )}
    </RootNotice>
  );
}
